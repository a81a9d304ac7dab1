// The commands that change the deformation stack.
#pragma once

int deformstack_init();  // with an empty stack; 0
int deformstack_exit();
