import { expect, test } from 'vitest';
import '../../data/testService.ts';
import { signInByPhone } from '../../account/testPerson.ts';
import { container, controllerProvider } from '../../core/state.ts';
import { sendRequest } from '../../data/http.ts';
import type { ApiResult, CursorPage } from '../../data/repository.ts';
import { guardedToggleRoleLike, toggleRoleLibrary } from './roleActions.tsx';
import { roleInteractionControllerProvider } from './roleInteractions.ts';
import {
  mineLikedRolesControllerProvider,
  mineRoleControllerProvider,
  RoleListController,
} from './roleLists.ts';
import { parseRole, RoleRepository, type RoleListItem } from './roles.ts';

const roles = () => container.controller(roleInteractionControllerProvider);
const known = (roleId: string) => container.read(roleInteractionControllerProvider).get(roleId)!;
const anybody = { guard: async () => true };

async function makeRole(name: string): Promise<RoleListItem> {
  const body = { name, oneLiner: '', privacy: 'public', cocreateEnabled: true, media: [] };
  const made = await sendRequest({ method: 'POST', path: '/api/v1/community/roles', body });
  return parseRole((made as { role: object }).role);
}

test('likes and edits show in all lists at once, and are undone if the service refuses them', async () => {
  await signInByPhone();
  const role = await makeRole('橘子');
  const liked = () => container.read(mineLikedRolesControllerProvider).items.map(({ roleId }) => roleId);
  const mine = () => container.read(mineRoleControllerProvider('mine')).items.map(({ name }) => name);
  await expect.poll(mine).toEqual(['橘子']);
  await expect.poll(() => container.read(mineLikedRolesControllerProvider).isLoading).toBe(false);

  const liking = guardedToggleRoleLike(role, anybody);
  await guardedToggleRoleLike(role, anybody);
  await expect.poll(liked).toEqual([role.roleId]);
  await liking;
  expect(known(role.roleId)).toMatchObject({ value: { liked: true, likeCount: 1 }, pending: [] });
  await container.controller(mineLikedRolesControllerProvider).refresh();
  expect(liked()).toEqual([role.roleId]);

  const nowhere = { ...role, roleId: '999999' };
  await guardedToggleRoleLike(nowhere, anybody);
  expect(known('999999')).toMatchObject({ value: { liked: false, likeCount: 0 }, pending: [] });
  await expect.poll(liked).toEqual([role.roleId]);

  const removed = await RoleRepository.removeOwnRole(role.roleId);
  if (!removed.success) throw new Error(removed.message);
  roles().update(removed.data);
  await expect.poll(mine).toEqual([]);
  expect(liked()).toEqual([]);
});

test('a role added to the library comes first at once and survives a refresh', async () => {
  await signInByPhone();
  const given = [await makeRole('甲'), await makeRole('乙')];
  await signInByPhone();
  const library = mineRoleControllerProvider('library');
  const names = () => container.read(library).items.map(({ name }) => name);
  // The first page is still loading.
  names();
  for (const role of given) {
    const fetched = await RoleRepository.fetchRole(role.roleId);
    if (!fetched.success) throw new Error(fetched.message);
    const adding = toggleRoleLibrary(fetched.data, 'role_home');
    await expect.poll(() => names()[0]).toBe(role.name);
    await adding;
  }
  expect(names()).toEqual(['乙', '甲']);
  expect(known(given[0]!.roleId).value).toMatchObject({
    relation: 'library',
    fanCount: 1,
    canCocreate: true,
  });
  await container.controller(library).refresh();
  expect(names()).toEqual(['乙', '甲']);
});

test('a page requested before a change doesn’t undo it', async () => {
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
  const names = () => container.read(provider).items.map(({ roleId }) => known(roleId).value.name);
  names();
  await expect.poll(() => answers.length).toBe(1);
  roles().update({ ...first!, name: '丙' });
  roles().update({ ...second!, isPrivate: true });
  answers[0]!([first!, second!]);
  await expect.poll(names).toEqual(['丙']);
  void container.controller(provider).refresh();
  await expect.poll(() => answers.length).toBe(2);
  answers[1]!([first!, second!]);
  await expect.poll(names).toEqual(['甲', '乙']);
});
