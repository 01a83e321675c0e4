import { pages } from '../core/navigation.ts';
import { onDemand } from '../ui/onDemand.tsx';
import { PageBoundary } from '../ui/PageBoundary.tsx';

const CropPage = onDemand(async () => (await import('./CropPage.tsx')).CropPage);

export interface CropOptions {
  readonly title: string;
  readonly confirmText: string;
  /** Width to height. */
  readonly aspect: number;
  readonly isRound?: boolean;
  /** The largest size of the result, in pixels. */
  readonly maxWidth?: number;
  readonly maxHeight?: number;
  /** Of the JPEG, from 0 to 1. */
  readonly quality: number;
}

const avatar: CropOptions = {
  title: '裁剪头像',
  confirmText: '确定',
  aspect: 1,
  isRound: true,
  maxWidth: 1024,
  maxHeight: 1024,
  quality: 0.9,
};

const profileBackground: CropOptions = {
  title: '裁剪背景',
  confirmText: '保存',
  aspect: 1125 / 732,
  quality: 0.9,
};

const roleImage: CropOptions = {
  title: '裁剪角色形象',
  confirmText: '保存',
  aspect: 3 / 4,
  maxWidth: 1200,
  maxHeight: 1600,
  quality: 0.92,
};

const cropWith = (options: CropOptions) => async (path: string) => {
  const content = (
    <PageBoundary>
      <CropPage path={path} options={options} />
    </PageBoundary>
  );
  return (await pages.push({ content }).result) as string | undefined;
};

/* Each opens a page on which people frame a picture, and answers the path of what they keep, or nothing. */
export const cropAvatarImage = cropWith(avatar);
export const cropProfileBackgroundImage = cropWith(profileBackground);
export const cropRoleImage = cropWith(roleImage);
