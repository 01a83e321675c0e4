import type { Brush } from '../../model/brush.ts';

/** What a new brush begins with: a round pen that follows the hand. */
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
