import type { Brush } from '../../model/brush.ts';

/** The settings of a new brush: a round pen that responds to pressure. */
export const newBrush: Brush = {
  image: 'blur_90.png',
  currentSize: 24,
  previewSize: 24,
  minSize: 0,
  maxSize: 128,
  step: 0.06,
  imgRotate: 0,
  ctrPressSize: 0.8,
  ctrPressFlow: 0.2,
};
