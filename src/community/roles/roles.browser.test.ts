import { expect, test } from 'vitest';
import '../../data/testService.ts';
import { signInByPhone } from '../../account/testPerson.ts';
import { AppEventBus } from '../../core/events.ts';
import { container, controllerProvider } from '../../core/state.ts';
import { sendRequest } from '../../data/http.ts';
import type { ApiResult, CursorPage } from '../../data/repository.ts';
import { roleInteractionControllerProvider } from './roleLikes.ts';
import {
  mineLikedRolesControllerProvider,
  mineRoleControllerProvider,
  RoleListController,
} from './roleLists.ts';
import { parseRole, RoleRepository, roleUpdated, type RoleListItem } from './roles.ts';

const likes = () => container.controller(roleInteractionControllerProvider);

test('a like and a change show in all lists at once, and no longer where the service refuses them', async () => {
  await signInByPhone();
  const body = { name: '橘子', oneLiner: '', privacy: 'public', cocreateEnabled: true, media: [] };
  const made = (await sendRequest({ method: 'POST', path: '/api/v1/community/roles', body })) as {
    role: object;
  };
  const role = parseRole(made.role);
  const liked = () => container.read(mineLikedRolesControllerProvider).items.map(({ roleId }) => roleId);
  const mine = () => container.read(mineRoleControllerProvider('mine')).items;
  await expect.poll(mine).toMatchObject([{ name: '橘子', isPrivate: false }]);
  await expect.poll(() => container.read(mineLikedRolesControllerProvider).isLoading).toBe(false);

  const toggling = likes().toggleLike(role);
  expect(await likes().toggleLike(role)).toBeUndefined();
  expect(liked()).toEqual([role.roleId]);
  expect(await toggling).toEqual({});
  expect(likes().state.get(role.roleId)).toMatchObject({ liked: true, likeCount: 1, pending: false });
  await container.controller(mineLikedRolesControllerProvider).refresh();
  expect(liked()).toEqual([role.roleId]);

  const nowhere = { ...role, roleId: '999999' };
  expect(await likes().toggleLike(nowhere)).toMatchObject({ problem: expect.any(String) });
  expect(likes().state.get('999999')).toMatchObject({ liked: false, likeCount: 0, pending: false });
  await expect.poll(liked).toEqual([role.roleId]);

  const hidden = await RoleRepository.setPrivate(role.roleId, true);
  if (!hidden.success) throw new Error(hidden.message);
  AppEventBus.fire(roleUpdated, hidden.data);
  await expect.poll(mine).toMatchObject([{ isPrivate: true }]);
});

test('a page that was under way doesn’t take back what has changed since', async () => {
  const [first, second] = ['甲', '乙'].map((name) => parseRole({ roleId: name, name }));
  const answers: ((page: readonly RoleListItem[]) => void)[] = [];
  class Roles extends RoleListController {
    protected override holds = ({ isPrivate }: RoleListItem) => !isPrivate;
    protected override fetchRoles = () =>
      new Promise<ApiResult<CursorPage<RoleListItem>>>((resolve) =>
        answers.push((items) => resolve({ success: true, data: { items, nextCursor: 0, body: {} } })),
      );
  }
  const provider = controllerProvider('roles', () => new Roles({ tag: '测试', name: 'Roles' }));
  const names = () => container.read(provider).items.map(({ name }) => name);
  names();
  await expect.poll(() => answers.length).toBe(1);
  AppEventBus.fire(roleUpdated, { ...first!, name: '丙' });
  AppEventBus.fire(roleUpdated, { ...second!, isPrivate: true });
  await Promise.resolve();
  answers[0]!([first!, second!]);
  await expect.poll(names).toEqual(['丙']);
  void container.controller(provider).refresh();
  await expect.poll(() => answers.length).toBe(2);
  answers[1]!([first!, second!]);
  await expect.poll(names).toEqual(['甲', '乙']);
});
