/*
 * Checks how old role drafts are moved from the preferences to the current stores, in a browser
 * with real files. It stores one draft of each kind, signs in, runs the move and looks at the
 * drafts, the files and the keys left behind. Then it repeats this with a second sign-in, which
 * must get nothing.
 */
import { expect, test } from 'vitest';
import { signInByPhone } from '../../account/testPerson.ts';
import { fileExists, readText, writeFile } from '../../core/files.ts';
import { preferences } from '../../core/storage.ts';
import '../../data/testService.ts';
import { adoptOldRoleDrafts } from './oldRoleDrafts.ts';
import { newRoleDrafts, roleEditDrafts, roleFormOf } from './roleDrafts.ts';

const old = (name: string) => `role_editor_draft_${name}`;
const put = (name: string, draft: object) => preferences.set(old(name), JSON.stringify(draft));

test('drafts of earlier versions go to the first user who signs in; unreadable ones stay and block nothing', async () => {
  await writeFile('/documents/role_drafts/new/m1_source.jpg', 'fox');
  // Broken JSON makes this one draft fail. Its key must survive and the others must still be
  // moved.
  preferences.set(old('v1_new'), '{ half');
  put('v2_new_k3', {
    name: '狐狸',
    isPrivate: true,
    mediaItems: [
      { id: 'm1', type: 'image', source: 'role_drafts/new/m1_source.jpg', width: 3 },
      { id: 'm2', type: 'image', source: '/gone.jpg' },
    ],
  });
  put('v1_42', { intro: '改过的' });
  // The id `../../fox` is not a plain name, so the draft is skipped and its key stays.
  put('v2_new_../../fox', { name: '路过' });
  await signInByPhone();
  await adoptOldRoleDrafts();

  const form = roleFormOf((await newRoleDrafts.read('k3'))!);
  // `m2` is gone from the list because its file doesn't exist.
  expect(form).toMatchObject({ name: '狐狸', isPrivate: true, mediaItems: [{ id: 'm1', width: 3 }] });
  expect(await readText(form.mediaItems[0]!.source)).toBe('fox');
  // The picture was copied into the draft and the original then deleted.
  expect(await fileExists('/documents/role_drafts/new/m1_source.jpg')).toBe(false);
  const edit = (await roleEditDrafts.open('42'))!;
  expect(await edit.unfinished()).toMatchObject({ intro: '改过的' });
  expect(preferences.keys(old('v')).toSorted()).toEqual(
    [old('v1_new'), old('v2_new_../../fox'), old('v3_legacy_claimed_user_id')].toSorted(),
  );

  // The claim made at the first sign-in still holds, so this draft is not adopted for the second
  // account.
  put('v2_new_late', { name: '晚了' });
  await signInByPhone();
  await adoptOldRoleDrafts();
  expect(await newRoleDrafts.list()).toEqual([]);
});
