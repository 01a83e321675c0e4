import { expect, test } from 'vitest';
import { secureStorage } from '../../core/storage.ts';
import { emptyUser } from '../../data/user.ts';
import { clearAuthTrace, readAuthTraceEntries, recordAuthTrace } from './authTrace.ts';
import { needsRefresh } from './storedSession.ts';
import { TokenStorage } from './tokenStorage.ts';

test('an older version’s session is migrated', async () => {
  const user = { ...emptyUser, id: 7, nickname: '小林' };
  await secureStorage.write({
    zenva_access_token: 'a',
    zenva_refresh_token: 'r',
    zenva_access_expires_at_utc: '2026-12-25T08:00:00Z',
    zenva_refresh_expires_at_utc: 'soon',
    zenva_user_data: JSON.stringify(user),
  });
  const session = {
    accessToken: 'a',
    refreshToken: 'r',
    accessExpiresAtUtc: new Date('2026-12-25T08:00:00Z'),
    refreshExpiresAtUtc: undefined,
    user,
  };
  expect(await TokenStorage.readSession()).toEqual(session);
  expect(await secureStorage.read('zenva_access_token')).toBeUndefined();
  expect(await TokenStorage.readSession()).toEqual(session);
  await TokenStorage.clear();
  expect(await TokenStorage.readSession()).toBeUndefined();
});

test.each([
  ['2 minutes left for the access token', { access: 120 }, true],
  ['a little more', { access: 125 }, false],
  ['4 days left for the refresh token', { access: 3600, refresh: 4 * 86_400 - 5 }, true],
  ['more than that', { access: 3600, refresh: 4 * 86_400 + 5 }, false],
  ['no known expiry', {}, false],
])(
  'tokens with %s need a refresh: %o',
  (_, { access, refresh }: { access?: number; refresh?: number }, due) => {
    const timeIn = (seconds?: number) =>
      seconds === undefined ? undefined : new Date(Date.now() + seconds * 1000);
    expect(needsRefresh({ accessExpiresAtUtc: timeIn(access), refreshExpiresAtUtc: timeIn(refresh) })).toBe(
      due,
    );
  },
);

test('the trace keeps the latest 200 entries in order, also from concurrent writers', async () => {
  await clearAuthTrace();
  await Promise.all(Array.from({ length: 203 }, (_, index) => recordAuthTrace(`STEP_${index}`, '')));
  const actions = (await readAuthTraceEntries()).map(({ action }) => action);
  expect(actions).toEqual(Array.from({ length: 200 }, (_, index) => `STEP_${index + 3}`));
});
