#include "modules/renderer_common/overlay.h"

#include "modules/renderer_common/lit_kernel.h"

void render_postprocess(view* where, renderer* instance) {
  const int mode = instance->rendermodenum;
  if (mode == LIT_ZSHADE || mode == LIT_AKKU_ZSH) postprocess_lr_field(where, instance, postprocess_zsh);
}
