/*
 * Checks against real browser storage and locks that an installation settles on one id, replaces
 * an unusable one and gets a new one after a reset. The service keeps its load in module state and
 * the id in storage, so each test starts by clearing both.
 */
import { beforeEach, expect, test } from 'vitest';
import { ClientInstanceIdService, isUuid } from './instanceId.ts';
import { secureStorage, StorageBox } from './storage.ts';

const idKey = 'zenva_client_instance_id_v1';

beforeEach(() => ClientInstanceIdService.resetForFreshInstall());

test('the id of this installation is created once for all tabs, and again after a reset, even during a load', async () => {
  const [first, second] = await Promise.all([
    ClientInstanceIdService.getId(),
    ClientInstanceIdService.getId(),
  ]);
  expect(second).toBe(first);
  expect(await secureStorage.read(idKey)).toBe(first);
  await ClientInstanceIdService.resetForFreshInstall();
  // A different query makes the browser load the module afresh, so each copy has its own
  // `loadingId`, as in separate tabs. Only the shared storage and lock can make their ids agree.
  const tabs = await Promise.all(
    ['one', 'two'].map(
      (tab) =>
        import(/* @vite-ignore */ `${import.meta.resolve('./instanceId.ts')}?${tab}`) as Promise<
          typeof import('./instanceId.ts')
        >,
    ),
  );
  const ids = await Promise.all(tabs.map((tab) => tab.ClientInstanceIdService.getId()));
  expect(ids[1]).toBe(ids[0]);
  await ClientInstanceIdService.resetForFreshInstall();
  const loading = ClientInstanceIdService.getId();
  // The reset waits for the running load before it deletes the entry; otherwise that load could
  // store its id after the deletion.
  await ClientInstanceIdService.resetForFreshInstall();
  expect(await ClientInstanceIdService.getId()).not.toBe(await loading);
});

test.each([
  ['B4B1C3A0-8F1E-4A57-9C1D-1F2E3D4C5B6A', true],
  ['00000000-0000-0000-0000-000000000000', true],
  ['b4b1c3a0-8f1e-4a57-9c1d-1f2e3d4c5b6', false],
  ['b4b1c3a0-8f1e-9a57-9c1d-1f2e3d4c5b6a', false],
])('a stored id is only kept if it is valid: %s, %s', async (stored, isKept) => {
  await secureStorage.write({ [idKey]: stored });
  const id = await ClientInstanceIdService.getId();
  expect(id === stored).toBe(isKept);
  expect(isUuid(id)).toBe(true);
});

test('an id that can’t be decrypted is replaced', async () => {
  await new StorageBox('secure').put(idKey, 'damaged');
  expect(isUuid(await ClientInstanceIdService.getId())).toBe(true);
});
