import * as v from 'valibot';
import { ok, queryOf } from './reply.ts';
import type { Family } from './service.ts';

const question = v.object({ currentVersion: v.pipe(v.string(), v.regex(/^\d+(\.\d+)*$/)) });

interface Release {
  readonly version: string;
  readonly min_version: string;
  readonly notes: string;
  readonly url: string;
}

/** Tells the app whether there is a newer version. Operators add releases to the table by hand. */
export const appVersions: Family = ({ store }, { guests }) => {
  store.migrate('releases');

  guests.get('/community/app-version/check', (context) => {
    const { currentVersion: current } = queryOf(context, question);
    const release = store.get<Release>('select * from releases order by id desc limit 1');
    return ok(context, {
      hasUpdate: release !== undefined && isOlder(current, release.version),
      forceUpdate: release !== undefined && isOlder(current, release.min_version),
      latestVersion: release?.version ?? current,
      minAllowVersion: release?.min_version ?? '',
      updateContent: release?.notes ?? '',
      downloadUrl: release?.url ?? '',
    });
  });
};

export function isOlder(version: string, than: string): boolean {
  const [left, right] = [version, than].map((text) => text.split('.').map(Number));
  for (let index = 0; index < right!.length; index += 1) {
    const difference = (left![index] ?? 0) - right![index]!;
    if (difference !== 0) return difference < 0;
  }
  return false;
}
