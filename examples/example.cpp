// placeholder
#include <EthIntf.h>
int main() { return 0; }
