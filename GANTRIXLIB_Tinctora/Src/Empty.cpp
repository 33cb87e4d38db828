namespace Tinctora {}
