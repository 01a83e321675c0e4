import type { Context } from 'hono';
import * as v from 'valibot';
import { isOlder } from '../appVersions.ts';
import { ok, queryOf } from '../reply.ts';
import type { Family } from '../service.ts';

interface Banner {
  readonly id: number;
  readonly title: string;
  readonly cover: string;
  readonly target_url: string;
  readonly sort_order: number;
  readonly start_time: string | null;
  readonly end_time: string | null;
}

interface Tutorial {
  readonly id: number;
  readonly name: string;
  readonly min_version: string;
  readonly max_version: string;
  readonly cover: string;
  readonly video: string;
}

/**
 * Banners above the feeds, and lessons for new creators. Operators add the rows by hand. Pictures and videos are
 * addresses, or keys of uploads.
 */
export const noticeboard: Family = ({ store, users, uploads }, { guests, members }) => {
  store.migrate('noticeboard');
  users.onEnd((userId) => store.run('delete from read_guides where user_id = ?', userId));

  const urlOf = (context: Context, file: string) =>
    /^https?:/.test(file) ? file : uploads.urlOf(context, file);

  guests
    .get('/community/banners', (context) => {
      const now = new Date().toISOString();
      const banners = store.all<Banner>(
        `select * from banners where coalesce(start_time, '') <= ?1 and coalesce(end_time, '9') > ?1
         order by sort_order, id`,
        now,
      );
      const items = banners.map((banner) => ({
        id: banner.id,
        title: banner.title,
        coverUrl: urlOf(context, banner.cover),
        targetUrl: banner.target_url,
        sortOrder: banner.sort_order,
        startTime: banner.start_time,
        endTime: banner.end_time,
      }));
      return ok(context, { items });
    })
    .get('/community/newbie-tutorials', (context) => {
      const { version } = queryOf(
        context,
        v.object({ version: v.pipe(v.string(), v.regex(/^\d+(\.\d+)*$/)) }),
      );
      const fitting = store
        .all<Tutorial>('select * from tutorials order by id')
        .filter(({ min_version: min, max_version: max }) => {
          return !(min && isOlder(version, min)) && !(max && isOlder(max, version));
        });
      const items = fitting.map((tutorial) => ({
        id: tutorial.id,
        name: tutorial.name,
        minVersion: tutorial.min_version,
        maxVersion: tutorial.max_version,
        coverUrl: urlOf(context, tutorial.cover),
        videoUrl: urlOf(context, tutorial.video),
      }));
      return ok(context, { found: items.length > 0, items });
    });

  // The app shows the guide to publishing until the user has read it.
  members
    .get('/community/publish/config', (context) => {
      const hasRead = store.get('select 1 from read_guides where user_id = ?', context.var.userId);
      return ok(context, { showNewbieGuide: !hasRead });
    })
    .post('/community/publish/guide/read', (context) => {
      store.run('insert or ignore into read_guides values (?)', context.var.userId);
      return ok(context, { success: true });
    });
};
