import { expect, test } from 'vitest';
import { emptyRoleForm } from '../../../community/roles/roleDrafts.ts';
import { newMedia } from './mediaRules.ts';
import type { RoleEditorState } from './roleEditor.ts';
import { problemOf } from './saveRole.ts';

const whole: RoleEditorState = {
  ...emptyRoleForm,
  name: '👩‍🎨'.repeat(20),
  intro: '爱下雨天的猫',
  avatarUrl: '/avatar.jpg',
  mediaItems: [newMedia('/cat.jpg', 'upload')],
  threeViewAsset: '/views.png',
  isLoading: false,
  isSubmitting: false,
  isMediaProcessing: false,
  hasSessionChanges: true,
  maximumMediaCount: 1,
  nameMaximumLength: 20,
  introMaximumLength: 50,
  settingMaximumLength: 200,
};
const video = { ...newMedia('/video.mp4', 'upload'), type: 'video' } as const;

test.each<[string | undefined, Partial<RoleEditorState>]>([
  [undefined, {}],
  ['图片处理中，请稍等', { isMediaProcessing: true, name: '' }],
  ['请为每个视频设置视频封面', { mediaItems: [video] }],
  ['请输入角色名称', { name: ' \u3000' }],
  ['角色名称不能超过20个字', { name: '👩‍🎨'.repeat(21) }],
  ['请添加角色头像', { avatarUrl: null, mediaItems: [] }],
  [
    '当前最多可上传1个媒体，请删除超出项后保存',
    { mediaItems: [whole.mediaItems[0]!, { ...video, cover: '/a.jpg' }] },
  ],
  ['请上传人设三视图', { threeViewAsset: null }],
])('%s', (problem, changes) => {
  expect(problemOf({ ...whole, ...changes })).toBe(problem);
});
