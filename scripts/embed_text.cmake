# Writes a text file as a C++ string literal:  cmake -DFROM=kernel.cl -DTO=kernel.cl.inc -P embed_text.cmake
file(READ ${FROM} text)
file(WRITE ${TO} "R\"embedded(${text})embedded\"\n")
