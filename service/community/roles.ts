import * as v from 'valibot';
import { badRequest, bodyOf, idOf, ok } from '../reply.ts';
import type { Family } from '../service.ts';
import {
  checkRoleVisible,
  type Media,
  mediaItem,
  noRole,
  roleOf,
  rolesOf,
  usableOf,
  limits,
} from './roleRecords.ts';

/** Counted as people see characters, of which one can hold many others. */
const text = (longest: number) =>
  v.pipe(v.string(), v.trim(), v.maxLength(longest * 20), v.maxGraphemes(longest));
/** The three views of the role count apart. */
const fits = (media: readonly Media[]) => {
  const views = media.filter(({ mediaType }) => mediaType === 'three_view').length;
  return views <= 1 && media.length - views <= limits.maxMediaCount;
};
const saved = v.object({
  name: v.pipe(text(limits.nameMaxLength), v.minLength(1)),
  oneLiner: text(limits.oneLinerMaxLength),
  description: v.optional(text(limits.descriptionMaxLength), ''),
  privacy: v.picklist(['private', 'public']),
  cocreateEnabled: v.boolean(),
  media: v.pipe(v.array(mediaItem), v.readonly(), v.check(fits)),
  requestId: v.optional(v.pipe(v.string(), v.maxLength(64))),
  avatarObjectKey: v.optional(v.string(), ''),
});

const roleIds = v.pipe(v.array(v.string()), v.maxLength(50));

/** People's own characters, as their owners make and change them. */
export const roles: Family = (service, { guests, members }) => {
  const { store, users, sessions, uploads } = service;
  store.migrate('roles');
  for (const table of ['roles', 'role_likes', 'role_library']) {
    users.onEnd((userId) => store.deleteSome(table, 'user_id = ?', userId));
  }

  /** Whether this person has uploaded it, and it is exactly a key. */
  const isThere = (userId: number, objectKey: string, kind: 'picture' | 'film' = 'picture') => {
    const url = `/uploads/${objectKey}`;
    return (kind === 'film' ? uploads.filmKeyOf(url, userId) : uploads.keyOf(url, userId)) === objectKey;
  };

  /** Nobody brings back by a change what whoever runs the service has taken away. */
  const checkOwn = (userId: number, roleId: number) => {
    const own = store.get(
      `select 1 from roles where id = ? and user_id = ? and status not in ('deleted', 'banned')`,
      roleId,
      userId,
    );
    if (!own) throw noRole();
  };

  const write = (userId: number, roleId: number, role: v.InferOutput<typeof saved>) => {
    for (const { objectKey, coverObjectKey, mediaType } of role.media) {
      const hasCover = !coverObjectKey || isThere(userId, coverObjectKey);
      if (!hasCover || !isThere(userId, objectKey, mediaType === 'video' ? 'film' : 'picture')) {
        throw badRequest('媒体文件未上传成功，请重新选择');
      }
    }
    if (role.avatarObjectKey && !isThere(userId, role.avatarObjectKey)) {
      throw badRequest('头像上传失败，请重试');
    }
    store.run(
      `update roles set name = ?, one_liner = ?, description = ?, privacy = ?, cocreate_enabled = ?, avatar = ?,
         media = ?, status = 'published', rejected_reason = null, updated_at = ? where id = ?`,
      role.name,
      role.oneLiner,
      role.description,
      role.privacy,
      Number(role.cocreateEnabled),
      role.avatarObjectKey,
      JSON.stringify(role.media),
      Date.now(),
      roleId,
    );
  };

  guests
    .get('/community/roles/config', (context) => ok(context, { config: { enabled: true, ...limits } }))
    .get('/community/roles/:id{\\d+}', (context) => {
      const viewerId = sessions.visitorId(context);
      checkRoleVisible(service, viewerId, idOf(context));
      return ok(context, { role: roleOf(service, context, viewerId, idOf(context)) });
    });

  members
    .post('/community/roles/validate', async (context) => {
      const { userId } = context.var;
      const given = await bodyOf(context, v.object({ roleIds }));
      const usable = usableOf(service, userId, given.roleIds);
      return ok(context, {
        roles: rolesOf(service, context, userId, usable),
        removedRoleIds: given.roleIds.filter((id) => !usable.includes(Number(id))),
      });
    })
    .post('/community/roles', async (context) => {
      const { userId } = context.var;
      users.checkMayAct(userId);
      const role = await bodyOf(context, saved);
      const requestId = role.requestId ?? null;
      const roleId = store.once('roles', userId, requestId, () => {
        const { id } = store.run(
          'insert into roles (user_id, request_id, created_at) values (?, ?, ?)',
          userId,
          requestId,
          Date.now(),
        );
        write(userId, id, role);
        return id;
      });
      return ok(context, { role: roleOf(service, context, userId, roleId) });
    })
    .put('/community/roles/:id{\\d+}', async (context) => {
      const { userId } = context.var;
      const roleId = idOf(context);
      users.checkMayAct(userId);
      const role = await bodyOf(context, saved);
      store.transaction(() => {
        // It may have been deleted while this was on its way.
        checkOwn(userId, roleId);
        write(userId, roleId, role);
      });
      return ok(context, { role: roleOf(service, context, userId, roleId) });
    });

  // What owners do answers the same however often it comes.
  const ownerActions: Readonly<Record<string, (enabled: boolean) => string>> = {
    // Who sends the same role once more wants it again.
    'remove-owner': () => "status = 'deleted', request_id = null",
    privacy: (enabled) => `privacy = '${enabled ? 'public' : 'private'}'`,
    cocreate: (enabled) => `cocreate_enabled = ${Number(enabled)}`,
  };
  for (const [path, change] of Object.entries(ownerActions)) {
    members.post(`/community/roles/:id{\\d+}/${path}`, async (context) => {
      const { userId } = context.var;
      const { enabled } = await bodyOf(context, v.object({ enabled: v.optional(v.boolean(), false) }));
      if (enabled) users.checkMayAct(userId);
      const { changes } = store.run(
        `update roles set ${change(enabled)} where id = ? and user_id = ?`,
        idOf(context),
        userId,
      );
      if (changes === 0) throw noRole();
      return ok(context, { role: roleOf(service, context, userId, idOf(context)) });
    });
  }
};
