import * as v from 'valibot';
import { bodyOf, fileNotFound, idOf, integer, ok } from '../reply.ts';
import type { Family } from '../service.ts';
import {
  checkRoleVisible,
  type Media,
  mediaItem,
  noRole,
  roleOf,
  rolesOf,
  filterUsableRoles,
  limits,
} from './roleRecords.ts';

/** Counts characters as people see them. An emoji can consist of many. */
const text = (maxLength: number) =>
  v.pipe(v.string(), v.trim(), v.maxLength(maxLength * 20), v.maxGraphemes(maxLength));
/** The picture with three views doesn't count towards the limit. */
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

/** Roles are people's own characters. These are the endpoints for their owners, and for reading one. */
export const roles: Family = (service, { guests, members }) => {
  const { store, users, sessions, uploads } = service;
  store.migrate('roles');
  for (const table of ['roles', 'role_likes', 'role_library']) {
    users.onEnd((userId) => store.deleteSome(table, 'user_id = ?', userId));
  }

  /** Whether this is the key of a file that the user has uploaded. */
  const isUploaded = (userId: number, objectKey: string, kind: 'picture' | 'video' = 'picture') => {
    const url = `/uploads/${objectKey}`;
    return (kind === 'video' ? uploads.videoKeyOf(url, userId) : uploads.keyOf(url, userId)) === objectKey;
  };

  /** Refuses deleted and banned roles, too: an edit would publish them again. */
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
      const hasCover = !coverObjectKey || isUploaded(userId, coverObjectKey);
      if (!hasCover || !isUploaded(userId, objectKey, mediaType === 'video' ? 'video' : 'picture')) {
        throw fileNotFound('媒体文件未上传成功，请重新选择');
      }
    }
    if (role.avatarObjectKey && !isUploaded(userId, role.avatarObjectKey)) {
      throw fileNotFound('头像上传失败，请重试');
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
      const viewerId = sessions.viewerId(context);
      checkRoleVisible(service, viewerId, idOf(context));
      return ok(context, { role: roleOf(service, context, viewerId, idOf(context)) });
    });

  members
    .post('/community/roles/validate', async (context) => {
      const { userId } = context.var;
      const given = await bodyOf(context, v.object({ roleIds, workId: v.optional(integer) }));
      const usable = filterUsableRoles(service, userId, given.roleIds, given.workId);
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
        // Check this last, since the role may have been deleted while the body arrived.
        checkOwn(userId, roleId);
        write(userId, roleId, role);
      });
      return ok(context, { role: roleOf(service, context, userId, roleId) });
    });

  // These can be repeated safely.
  const ownerActions: Readonly<Record<string, (enabled: boolean) => string>> = {
    // Without the request's id, sending the same role again creates it anew.
    'remove-owner': () =>
      "status = 'deleted', privacy = 'private', request_id = null, avatar = '', media = '[]'",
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
