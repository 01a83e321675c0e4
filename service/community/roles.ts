import type { Context } from 'hono';
import * as v from 'valibot';
import type { Family, Service } from '../api.ts';
import { readIds } from '../paging.ts';
import { badRequest, bodyOf, idOf, notFound, ok, queryOf, Refusal } from '../reply.ts';
import { hiddenPeople } from './blacklist.ts';
import { limits, mediaItem, openRoles, rolesOf, usableOf, visibleRoles, type Media } from './roleRecords.ts';
import { roleTables } from './roleTables.ts';
import { worksOf } from './workRecords.ts';
import { visibleWorks } from './works.ts';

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
const noRole = () => notFound('角色不存在或已被隐藏');

/** One page of roles, whose SQL is that of `readIds`. */
function rolePage(
  service: Service,
  context: Context,
  viewerId: number | undefined,
  sql: string,
  ...values: readonly number[]
) {
  const page = readIds(service.store, context, viewerId, sql, ...values);
  return { ...page, items: rolesOf(service, context, viewerId, page.items) };
}

/** The roles that somebody has liked, or taken into the library. */
export const keptRoles = (
  service: Service,
  context: Context,
  userId: number,
  table: 'role_likes' | 'role_library',
) =>
  rolePage(
    service,
    context,
    userId,
    `select role_id as id, ${table}.id as place from ${table} join roles on roles.id = role_id
     where ${table}.user_id = ?1 and ${table}.id < ?2 and ${visibleRoles} order by ${table}.id desc limit ?3`,
  );

/** People's own characters, which others like, keep in their library and draw. */
export const roles: Family = (service, { guests, members }) => {
  const { store, users, sessions, uploads } = service;
  store.migrate('roles', roleTables);
  for (const table of ['roles', 'role_likes', 'role_library']) {
    users.onEnd((userId) => store.deleteSome(table, 'user_id = ?', userId));
  }

  const isVisible = (viewerId: number | undefined, roleId: number) =>
    store.get(`select 1 from roles where id = ?2 and ${visibleRoles}`, viewerId ?? null, roleId) !==
    undefined;
  const checkVisible = (viewerId: number | undefined, roleId: number) => {
    if (!isVisible(viewerId, roleId)) throw noRole();
  };
  const answer = (context: Context, viewerId: number | undefined, roleId: number) => {
    const [role] = rolesOf(service, context, viewerId, [roleId]);
    return ok(context, { role });
  };

  /** Whether this person has uploaded it, and it is exactly a key. */
  const isThere = (userId: number, objectKey: string, kind: 'picture' | 'film' = 'picture') => {
    const url = `/uploads/${objectKey}`;
    return (kind === 'film' ? uploads.filmKeyOf(url, userId) : uploads.keyOf(url, userId)) === objectKey;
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
      checkVisible(viewerId, idOf(context));
      return answer(context, viewerId, idOf(context));
    })
    .get('/community/roles/:id{\\d+}/works', (context) => {
      const viewerId = sessions.visitorId(context);
      const roleId = idOf(context);
      checkVisible(viewerId, roleId);
      const { tab } = queryOf(context, v.object({ tab: v.optional(v.literal('mine')) }));
      const page = readIds(
        store,
        context,
        viewerId,
        `select works.id, work_id as place from work_roles join works on works.id = work_id
         where role_id = ?4 and work_id < ?2 and ${tab ? 'works.user_id = ?1' : visibleWorks}
         order by work_id desc limit ?3`,
        roleId,
      );
      return ok(context, { ...page, items: worksOf(service, context, viewerId, page.items) });
    });

  guests.get('/community/users/:id{\\d+}/roles', (context) => {
    const sql = `select id, id as place from roles where user_id = ?4 and id < ?2
      and ${openRoles} and user_id not in ${hiddenPeople} order by id desc limit ?3`;
    return ok(context, rolePage(service, context, sessions.visitorId(context), sql, idOf(context)));
  });

  members
    .get('/community/roles/mine', (context) => {
      const sql = `select id, id as place from roles
        where user_id = ?1 and id < ?2 and status <> 'deleted' order by id desc limit ?3`;
      return ok(context, rolePage(service, context, context.var.userId, sql));
    })
    .get('/community/roles/library', (context) =>
      ok(context, keptRoles(service, context, context.var.userId, 'role_library')),
    )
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
      const roleId = store.transaction(() => {
        const known = store.get<{ readonly id: number }>(
          'select id from roles where user_id = ? and request_id = ?',
          userId,
          role.requestId ?? null,
        );
        if (known) return known.id;
        const { id } = store.run(
          'insert into roles (user_id, request_id, created_at) values (?, ?, ?)',
          userId,
          role.requestId ?? null,
          Date.now(),
        );
        write(userId, id, role);
        return id;
      });
      return answer(context, userId, roleId);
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
      return answer(context, userId, roleId);
    })
    .post('/community/roles/:id{\\d+}/like', async (context) => {
      const { userId } = context.var;
      const { liked } = await bodyOf(context, v.object({ liked: v.boolean() }));
      const roleId = idOf(context);
      keep('role_likes', userId, roleId, liked);
      const [role] = isVisible(userId, roleId) ? rolesOf(service, context, userId, [roleId]) : [];
      return ok(context, { liked, likeCount: role?.stats.likeCount });
    })
    .post('/community/roles/:id{\\d+}/library', (context) => {
      keep('role_library', context.var.userId, idOf(context), true);
      return answer(context, context.var.userId, idOf(context));
    })
    .post('/community/roles/:id{\\d+}/library/remove', (context) => {
      const { userId } = context.var;
      const roleId = idOf(context);
      keep('role_library', userId, roleId, false);
      if (isVisible(userId, roleId)) return answer(context, userId, roleId);
      // To who doesn't see it, it is gone.
      const role = { roleId: String(roleId), status: 'deleted', permissions: { canView: false } };
      return ok(context, { role });
    })
    .post('/community/roles/:id{\\d+}/cocreate/canvas', (context) => {
      const { userId } = context.var;
      checkVisible(userId, idOf(context));
      const [role] = rolesOf(service, context, userId, [idOf(context)]);
      if (!role!.permissions.canCocreate) throw new Refusal(400, '该角色暂不支持共创');
      const pictures = [role!.threeView, ...role!.media.filter((item) => item.mediaType === 'image')];
      const referenceImageUrls = pictures.flatMap((item) => item?.url ?? []);
      return ok(context, { roleId: role!.roleId, referenceImageUrls, canvasWidth: 0, canvasHeight: 0, role });
    });

  /** Nobody brings back by a change what whoever runs the service has taken away. */
  const checkOwn = (userId: number, roleId: number) => {
    const own = store.get(
      `select 1 from roles where id = ? and user_id = ? and status not in ('deleted', 'banned')`,
      roleId,
      userId,
    );
    if (!own) throw noRole();
  };

  /** Who has lost sight of a role can still take back what they have done with it. */
  const keep = (table: string, userId: number, roleId: number, isKept: boolean) => {
    users.checkMayAct(userId);
    if (isKept) {
      checkVisible(userId, roleId);
      store.run(
        `insert into ${table} (user_id, role_id, at) values (?, ?, ?) on conflict do nothing`,
        userId,
        roleId,
        Date.now(),
      );
    } else {
      store.run(`delete from ${table} where user_id = ? and role_id = ?`, userId, roleId);
    }
  };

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
      return answer(context, userId, idOf(context));
    });
  }
};
