#include <cstdio>

int main() {
    std::fputs("zelhost: the host side is not built yet\n", stderr);
    return 1;
}
