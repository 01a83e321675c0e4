import { pages } from '../core/navigation.ts';
import { onDemand } from '../ui/onDemand.tsx';
import { PageBoundary } from '../ui/PageBoundary.tsx';
import type { CropOptions } from './CropPage.tsx';

const CropPage = onDemand(async () => (await import('./CropPage.tsx')).CropPage);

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

/* Each of these lets the user crop a picture and resolves to the new file's path, or to undefined if they cancel. */
export const cropAvatarImage = cropWith(avatar);
export const cropProfileBackgroundImage = cropWith(profileBackground);
export const cropRoleImage = cropWith(roleImage);
