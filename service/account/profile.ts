/*
 * Serves the two routes with which members edit their own row in users: one for texts, avatar and
 * zenvaId, one for the background. Both check that the user may act, validate the body, turn a
 * picture into a stored key, update, and answer with a fresh ownRecord.
 */
import { Hono } from 'hono';
import * as v from 'valibot';
import { badRequest, bodyOf, ok } from '../reply.ts';
import type { Member } from '../service.ts';
import type { Accounts } from './accounts.ts';
import { ownRecord } from './ownRecord.ts';

/**
 * Blanks at both ends are cut before the pattern is tested, so they don't count towards its
 * length.
 */
const line = (pattern: RegExp) => v.optional(v.pipe(v.string(), v.trim(), v.regex(pattern)));
const changes = v.object({
  nickname: line(/^[\u4e00-\u9fa5\w-]{2,15}$/),
  avatar: v.optional(v.string()),
  bio: v.optional(v.pipe(v.string(), v.trim(), v.maxLength(100))),
  zenvaId: line(/^(?=.*[a-z])\w{6,15}$/i),
});

/** Lets people change their profile. */
export function profileRoutes(accounts: Accounts): Hono<Member> {
  const { store, users, uploads } = accounts;

  return new Hono<Member>()
    .post('/users/profile', async (context) => {
      const { userId } = context.var;
      users.checkMayAct(userId);
      const given = await bodyOf(context, changes);
      const avatar = given.avatar === undefined ? undefined : uploads.keyOf(given.avatar, userId);
      if (given.avatar !== undefined && avatar === undefined) throw badRequest('头像上传失败，请重试');
      const user = users.find(userId)!;
      // Sending the current ID again is no change, so it doesn't use up the only one allowed.
      const zenvaId = given.zenvaId === user.zenva_id ? undefined : given.zenvaId;
      if (zenvaId !== undefined) {
        if (user.has_chosen_zenva_id) throw badRequest('Zenvo号只能修改一次');
        // Case is ignored: if somebody holds abc123, ABC123 is taken, too.
        const holder = store.get(
          'select 1 from users where zenva_id = ? collate nocase and id <> ?',
          zenvaId,
          userId,
        );
        if (holder) throw badRequest('该Zenvo号已被使用');
      }
      // Null keeps the stored value, while an empty bio isn't null and clears the text. The plain
      // marks are parameters 1 to 3, so zenvaId is ?4 and can be used twice.
      store.run(
        `update users set nickname = coalesce(?, nickname), avatar = coalesce(?, avatar), bio = coalesce(?, bio),
           zenva_id = coalesce(?4, zenva_id), has_chosen_zenva_id = has_chosen_zenva_id or ?4 is not null
         where id = ?5`,
        given.nickname ?? null,
        avatar ?? null,
        given.bio ?? null,
        zenvaId ?? null,
        userId,
      );
      return ok(context, { user: ownRecord(context, accounts, userId) });
    })
    .post('/users/profile-background', async (context) => {
      const { userId } = context.var;
      users.checkMayAct(userId);
      const { profileBackground } = await bodyOf(context, v.object({ profileBackground: v.string() }));
      // The folder is put in front here, whereas the avatar goes to keyOf as it was sent.
      const key = uploads.keyOf(`/uploads/${profileBackground}`, userId);
      if (key === undefined) throw badRequest('背景上传失败，请重试');
      store.run('update users set background = ? where id = ?', key, userId);
      return ok(context, { user: ownRecord(context, accounts, userId) });
    });
}
