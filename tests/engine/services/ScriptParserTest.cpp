/*
 * Compiles and runs small scripts with CGxScriptParser and compares values, error texts and error
 * places with tables. Parser() supplies a parser with the host's variables and functions declared;
 * a test then calls bCompile, which must succeed before bRun has anything to run, and reads
 * results with fGetVariable. bEvaluate takes a single expression without a script, and Python
 * provides the expected numbers for that.
 */
#include "services/GxScriptParser.h"

#include "support/Python.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

namespace ScriptParserTest {
namespace {

std::vector<double> gLogged;

/// With the variables "in" (2, 3, 4, 5) and "out", and three functions of the host.
CGxScriptParser Parser() {
    CGxScriptParser parser;
    double fValue = 2;
    // The four names are the components of one variable, and case doesn't matter: in is 2, in.y 3,
    // IN.b 4 and in.a 5. Scripts may use either set of letters, so in.g * IN.W is 3 * 5.
    for (const char* name : {"in", "in.y", "IN.b", "in.a"}) parser.bDeclareVariable(name, nullptr, fValue++);
    parser.bDeclareVariable("out");
    // A host function finds its arguments in x and leaves its result in x[0]. The number and the
    // flag after it give the count of arguments and whether there is a result; host.log has none,
    // so using it in an expression is a fault.
    parser.bDeclareFunction(
        "host.log", [](double* x, char*) { return gLogged.push_back(x[0]), true; }, 1, false);
    parser.bDeclareFunction(
        "seven", [](double* x, char*) { return x[0] = 7, true; }, 0, true);
    parser.bDeclareFunction(
        "broken", [](double*, char*) { return false; }, 0, true);
    return parser;
}

std::string Repeated(const std::string& text, int count) {
    std::string all;
    while (count--) all += text;
    return all;
}

TEST(Script, BracketedExpressionsEqualPython) {
    // The program makes random bracketed expressions up to four levels deep and prints their text
    // and value. The brackets keep the grouping of operators out of the comparison, and
    // expressions whose value raises an error are dropped. Its helpers follow the rules expected
    // of the engine: i32() turns what doesn't fit into -2**31, shift counts are taken modulo 32,
    // and numbers less than 1e-12 apart count as equal.
    const auto lines = test_support::PythonLines(R"python(
import math, random
from math import *
random.seed(1)
def i32(x): return int(x) if -2**31 - 1 < x < 2**31 else -2**31
def wrap(n): return (n + 2**31) % 2**32 - 2**31
def nonzero(b): return b if abs(b) >= 1e-12 else 1 / 0
def positive(a): return a if a > 1e-12 else 1 / 0
forms = {"(@+@)": lambda a, b: a + b, "(@-@)": lambda a, b: a - b, "(@*@)": lambda a, b: a * b,
    "(@/@)": lambda a, b: a / nonzero(b), "(@%@)": lambda a, b: fmod(a, nonzero(b)), "(-@)": lambda a: -a,
    "(@||@)": lambda a, b: bool(i32(a) or i32(b)), "(@&&@)": lambda a, b: bool(i32(a) and i32(b)),
    "(@|@)": lambda a, b: i32(a) | i32(b), "(@^@)": lambda a, b: i32(a) ^ i32(b), "(@&@)": lambda a, b: i32(a) & i32(b),
    "(@>>@)": lambda a, b: i32(a) >> i32(b) % 32, "(@<<@)": lambda a, b: wrap(i32(a) << i32(b) % 32),
    "(@==@)": lambda a, b: abs(a - b) < 1e-12, "(@!=@)": lambda a, b: abs(a - b) >= 1e-12, "(~@)": lambda a: ~i32(a),
    "(@<@)": lambda a, b: a < b, "(@<=@)": lambda a, b: a <= b, "(@>@)": lambda a, b: a > b, "(@>=@)": lambda a, b: a >= b,
    "(!@)": lambda a: abs(a) <= 1e-12, "(bool(@))": lambda a: abs(a) > 1e-12, "(int(@))": i32, "(trunc(@))": i32,
    "(round(@))": lambda a: floor(a + 0.5), "(log(@))": lambda a: log(positive(a)), "(log10(@))": lambda a: log10(positive(a)),
    "(ldexp(@,@))": lambda a, b: ldexp(a, i32(b)), "(max(@,@))": max, "(min(@,@))": min, "(pow(@,@))": pow, "(abs(@))": abs,
    "(atan2(@,1))": lambda a: atan2(a, 1), "(arctan2(1,@))": lambda b: atan2(1, b), "(arccos(@))": acos, "(arcsin(@))": asin,
    "(arctan(@))": atan, "(clamp(@,@,@))": lambda x, l, h: min(x, h) if x > l else l, "(inrange(@,@,@))": lambda x, l, h: l <= x <= h}
forms |= {f"({name}(@))": getattr(math, name) for name in "acos asin atan ceil cos cosh exp floor sin sinh sqrt tan tanh".split()}
def make(depth):
    if depth == 0:
        value = random.choice([float(random.randint(0, 3)), random.random(), random.random() * 40])
        return repr(value), value
    text, function = random.choice(list(forms.items()))
    operands = [make(random.randrange(depth)) for _ in range(text.count("@"))]
    return text.replace("@", "{}").format(*[t for t, _ in operands]), float(function(*[v for _, v in operands]))
for _ in range(4000):
    try: print("%s %r" % make(4))
    except (ArithmeticError, ValueError): pass
)python");
    ASSERT_GT(lines.size(), 2000u);
    CGxScriptParser parser;
    for (const std::string& line : lines) {
        // The forms contain no blanks, so the first one ends the expression. repr() writes a
        // double so that strtod() reads back the same one, which allows an exact comparison.
        const size_t nBlank = line.find(' ');
        double fValue = NAN;
        ASSERT_TRUE(parser.bEvaluate(line.substr(0, nBlank), fValue)) << line;
        ASSERT_EQ(fValue, std::strtod(line.c_str() + nBlank, nullptr)) << line;
    }
}

TEST(Script, ScriptsGiveTheirValues) {
    // Operators of equal rank group from the right: 10 - 3 - 2 is 10 - (3 - 2) = 9, and 8 / 2 * 2
    // is 8 / 4 = 2. A higher operator between them changes that: 2 - 3 * 4 + 5 is (2 - 12) + 5 =
    // -5. Logical operators cut to whole numbers first, so 0.5 && 1 is 0, and a lone 0x or dot
    // counts as 0.
    const std::pair<std::string, double> cases[] = {
        {"out = 10 - 3 - 2;", 9},
        {"out = 1 - 2 + 3;", -4},
        {"out = 8 / 2 * 2;", 2},
        {"out = 2 - 3 * 4 + 5;", -5},
        {"out = 2 * -3;", -6},
        {"out = !-in + ~-3;", 2},
        {"out = (0.5 && 1) + (1 == 1 + 1e-13) + TRUE + null;", 2},
        {"out = int(3e10) + int(sqrt(-1));", -4294967296.0},
        {"out = 0xffffffff + 0x + 1d2 + . + 1e-999;", 4294967395.0},
        {"out = 1e999;", HUGE_VAL},
        {"out = in.g /* three */ * IN.W // five\n;", 15},
        {"out = seven( ) * pi;", 7 * M_PI},
        {"a.y = 2; b; out = a.y + a.x + b;", 2},
        {"if (in > 2) out = 1; else out = 2;", 2},
        {"if (in == 1) out = 1; elseif (in == 2) {; out = 5; } else out = 3;", 5},
        {"elsewhere = 0; if (in) out = 1; elsewhere = 4; out = out + elsewhere;", 5},
        {"if (0) out = 1; out = out + 2;", 2},
        {"i = 0; while (1) { i = i + 1; k = 1; if (i == 2) continue; if (i > 4) break; k = k + i; out = out + k; }",
         11},
        {"i = 0; while (i < 3) { j = 0; while (1) { if (j == 2) break; j = j + 1; out = out + 1; } i = i + 1; }", 6},
        {"{ a = 3; } out = a; sin(1);", 3},
        {"out = " + Repeated("(", 256) + "1" + Repeated(")", 256) + ";", 1},
        {"out = " + Repeated("1+", 100000) + "0;", 100000},
    };
    // In the row with continue and break, i = 1 adds 2, i = 2 is skipped, 3 adds 4, 4 adds 5 and 5
    // leaves the loop, which makes 11. The last two rows show that 256 nested brackets are allowed
    // and that a long flat sum isn't held to that depth.
    for (const auto& [text, fExpected] : cases) {
        CGxScriptParser parser = Parser();
        char acError[CGxScriptParser::kErrorSize] = "";
        EXPECT_TRUE(parser.bCompile(text, nullptr, acError) && parser.bRun(acError)) << text << ": " << acError;
        EXPECT_EQ(parser.fGetVariable("out", -1), fExpected) << text;
    }
}

TEST(Script, FaultsHaveTheirMessageAndPlace) {
    // The place is marked with a backquote.
    const std::pair<std::string, const char*> cases[] = {
        {"a =` ;", "Unexpected end of expression."},
        {"a = (`1;", "Syntax error: missing right parenthesis."},
        {"a = (1)`);", "Syntax error: no matching left parenthesis."},
        {"a =` 2(3);", "Misplaced left parenthesis."},
        {"a = sin(`);", "Syntax error: missing operand."},
        {"a = atan2(`, 1);", "Syntax error: missing operand."},
        {"a = atan2(`1);", "Too few arguments for this function"},
        {"a = sin(`1, 2);", "Too many arguments passed to function."},
        {"a = (`1, 2);", "Syntax error: comma outside function call."},
        {"a =` 1 ~ 2;", "Syntax error: unary operator (~) not expected."},
        {"a =` 1 ! 2;", "Syntax error: unary operator (!) not expected."},
        {"a =` != 2;", "Syntax error: operator not expected."},
        {"a =` +2;", "Syntax error: operator not expected."},
        {"a =` 1 = 2;", "Syntax error: assignments not allowed."},
        {"a =` 1 ? 2 : 3;", "Unsupported operator."},
        {"a =` sin 1;", "Syntax error: missing parenthesis."},
        {"a =` in in;", "Syntax error: missing operator."},
        {"a =` in.xy;", "Syntax error: invalid vector coordinate."},
        {"a =` 0xFF;", "Unknown identifier."},
        {"if (1) b = 1; a =` b;", "Unknown identifier."},
        {"a =` host.log(1);", "Function without return value used in expression."},
        {"a =` seven;", "Expected left parenthesis after function name"},
        {"a = seven(`1);", "Too many arguments passed to function"},
        {"a =` $;", "Invalid character in expression."},
        {"a =` 0x123456789;", "Value too large."},
        {"a =` " + Repeated("1", 256) + ";", "Number too long."},
        {"a =` 1.2.3;", "Invalid number."},
        {"a =` 1e+;", "Invalid number."},
        {"a =" + Repeated("(", 257) + "`" + Repeated("(", 100000) + ";", "Nested too deeply."},
        {Repeated("if (1)", 257) + "`" + Repeated("if (1)", 100000), "Nested too deeply."},
        {"{ a = 1; `", "Unexpected end of script"},
        {"a; `1;", "Identifier expected."},
        {" `#define", "Unknown directive."},
        {"`else a;", "Illegal 'else' without matching 'if'."},
        {"`a.x.y = 1;", "Too many dots in variable name."},
        {"`a.q = 1;", "Invalid vector coordinate."},
        {"a `1;", "Assignment or semicolon expected."},
        {"a = 1`", "Missing semicolon."},
        {"a =` a + 1;", "A variable can't be used to initialize itself."},
        {"A.y =` 1 / 0;", "An error occured while initializing 'A.y': Division by zero."},
        {"if `in > 1", "strLeft parenthesis expected after 'if'."},
        {"while ((in)`;", "Missing right parenthesis."},
        {"if (` /**/ )", "Expression expected."},
        {"`break;", "'break' found, but not in a loop."},
        {"while (1) continue `}", "Missing semicolon after 'continue'"},
    };
    // Taken by value because the backquote is cut out of the text; its position is then the offset
    // that the parser has to report.
    for (auto [text, pcExpected] : cases) {
        const size_t nPlace = text.find('`');
        text.erase(nPlace, 1);
        SCOPED_TRACE(text.substr(0, 60));
        CGxScriptParser parser = Parser();
        char acError[CGxScriptParser::kErrorSize] = "";
        unsigned nOffset = 0;
        EXPECT_FALSE(parser.bCompile(text, &nOffset, acError));
        EXPECT_STREQ(acError, pcExpected);
        EXPECT_EQ(nOffset, nPlace);
        // A failed compile leaves neither variables nor a script: a isn't found, so the default -1
        // comes back, and bRun refuses.
        EXPECT_EQ(parser.fGetVariable("a", -1), -1);
        EXPECT_FALSE(parser.bRun(acError));
        EXPECT_STREQ(acError, "No script loaded.");
    }
}

TEST(Script, AFailedRunSaysWhyAndKeepsWhatItStored) {
    const std::string failed = "An error occured while executing script: ";
    const std::pair<std::string, std::string> cases[] = {
        {"out = 5 % 1e-13;", failed + "Division by zero."},
        {"out = log(0);", failed + "Non-positive value passed to function log()."},
        {"out = log10(-1);", failed + "Non-positive value passed to function log10()."},
        {"out = atan2 -1;", failed + "Internal interpreter error (expression yielded no result)."},
        {"out = broken();", failed + "Unspecified error."},
        {"while (1);", "The script runs too long."},
    };
    for (const auto& [text, expected] : cases) {
        CGxScriptParser parser = Parser();
        char acError[CGxScriptParser::kErrorSize] = "";
        // out gets 1 first, so the last check shows that a fault neither undoes earlier stores nor
        // stores a result of its own. The divisor 1e-13 counts as zero, and the endless loop ends
        // because the steps of a run are limited.
        ASSERT_TRUE(parser.bCompile("out = 1;" + text)) << text;
        EXPECT_FALSE(parser.bRun(acError));
        EXPECT_EQ(acError, expected);
        EXPECT_EQ(parser.fGetVariable("out", 0), 1);
    }
}

TEST(Script, RunsShareTheirStepsAndALongStatementTakesMany) {
    for (const int terms : {1, 1000}) {
        CGxScriptParser parser = Parser();
        ASSERT_TRUE(parser.bCompile("out = in" + Repeated(" + in", terms) + ";"));
        // The runs draw on one budget through the pointer, and the loop ends when it is used up.
        // More than 1000 short runs mean fewer than 10 steps each; fewer than 10 long ones mean
        // over 1000 each. A statement must cost more the longer it is, or it would slip past the
        // limit.
        uint32_t steps = 10'000;
        int runs = 0;
        while (parser.bRun(nullptr, &steps)) ++runs;
        EXPECT_TRUE(terms == 1 ? runs > 1000 : runs > 0 && runs < 10) << runs;
    }
}

TEST(Script, TheHostsVariablesOutliveRunsAndScripts) {
    CGxScriptParser parser = Parser();
    ASSERT_TRUE(parser.bCompile("x = 2; y = x * 3; out = out + (in * y); host.log(out);"));
    EXPECT_TRUE(parser.bIsVariableUsed("in.z"));
    gLogged.clear();
    // This doesn't change the run, as the script sets x to 2 itself: y is 6 and out becomes 0 + 2
    // * 6 = 12.
    parser.SetVariable("x", 5);
    ASSERT_TRUE(parser.bRun());
    parser.SetVariable("in", 1);
    // The copy takes over out = 12 and then goes its own way. With in = 1 the original reaches 12
    // + 6 = 18, with in = 10 the copy reaches 12 + 60 = 72.
    CGxScriptParser copy = parser;
    copy.SetVariable("in", 10);
    ASSERT_TRUE(parser.bRun() && copy.bRun());
    EXPECT_EQ(gLogged, (std::vector<double>{12, 18, 72}));

    parser.bDeclareVariable("late", nullptr, 8);
    // A new script drops the variables of the old one, so y is gone, while those the host declared
    // stay. An unknown component of an existing variable, in.q below, gives 0 rather than the
    // default.
    ASSERT_TRUE(parser.bCompile("z = late;") && parser.bRun());
    EXPECT_EQ(parser.fGetVariable("z", 0), 8);
    EXPECT_EQ(parser.fGetVariable("y", -1), -1);
    EXPECT_EQ(parser.fGetVariable("in.q", -1), 0);
    parser.ResetDeclaredVariables();
    EXPECT_EQ(parser.fGetVariable("in", 0), 2);
    EXPECT_EQ(parser.fGetVariable("out", 0), 18) << "it has no initial value";

    double fResult = -1;
    EXPECT_TRUE(parser.bEvaluate("seven()", fResult));
    EXPECT_EQ(fResult, -1);
}

TEST(Script, DeclarationsAreChecked) {
    CGxScriptParser parser = Parser();
    const auto nine = [](double* x, char*) { return x[0] = 9, true; };
    char acError[CGxScriptParser::kErrorSize];
    const struct {
        bool bFunction;
        const char *pcName, *pcError;
    } cases[] = {
        {false, "SIN.x", "Variable name collides with an existing function."},
        {false, "1a", "Invalid character in variable name."},
        {true, "", "Function name starts with an invalid character."},
        {true, "a.b.c", "Too many dots in function name."},
        {true, "a-b", "Invalid character in function name."},
        {true, "In", "Function name collides with an existing variable."},
        {true, "pi", "Function name collides with an existing constant."},
    };
    // Names are compared without regard to case or to the part after the dot, so SIN.x collides
    // with sin, and In with the variable from Parser().
    for (const auto& row : cases) {
        EXPECT_FALSE(row.bFunction ? parser.bDeclareFunction(row.pcName, nine, 0, true, acError)
                                   : parser.bDeclareVariable(row.pcName, acError));
        EXPECT_STREQ(acError, row.pcError);
    }
    // A built-in function may be replaced, though: sin(0) now gives 9.
    ASSERT_TRUE(parser.bDeclareFunction("sin", nine, 1, true) && parser.bCompile("out = sin(0);") && parser.bRun());
    EXPECT_EQ(parser.fGetVariable("out", 0), 9);
}

} // namespace
} // namespace ScriptParserTest
