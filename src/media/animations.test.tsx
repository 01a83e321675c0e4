import { expect, test } from 'vitest';
import { page as screen } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { folders, joinPath, writeFile } from '../core/files.ts';
import { maxUntouchedBytes } from '../data/uploadLimits.ts';
import { NoticeSlot } from '../ui/notices.tsx';
import { tellStillPictures } from './animations.ts';

test.for([
  // The silent ones first: notices stay for a while.
  ['a small GIF', 'GIF89a  NETSCAPE2.0', 99, false, ''],
  ['a large GIF of one picture', 'GIF89a  ', maxUntouchedBytes, false, ''],
  ['a large GIF', 'GIF89a  NETSCAPE2.0', maxUntouchedBytes, false, '超过1MB的动图会变为静态图片'],
  ['a small GIF that is cropped', 'GIF89a  NETSCAPE2.0', 99, true, '动图裁剪后会变为静态图片'],
] as const)(
  'people hear which animations will stand still: %s',
  async ([, start, size, isCropped, notice]) => {
    await render(<NoticeSlot />);
    const path = joinPath(folders.temporary, 'given/picture');
    await writeFile(path, new Blob([start.padEnd(size)]));
    await tellStillPictures([path], isCropped);
    await expect.element(screen.getByRole('status')).toHaveTextContent(notice === '' ? /^$/ : notice);
  },
);
