import * as v from 'valibot';
import { bodyOf, idOf, ok, Refusal } from '../reply.ts';
import type { Family } from '../service.ts';
import { checkRoleVisible, isRoleVisible, roleOf, rolesOf } from './roleRecords.ts';

/** What people do with the roles of others: like them, keep them in their library, and draw them. */
export const roleReactions: Family = (service, { members }) => {
  const { store, users } = service;

  /** Who has lost sight of a role can still take back what they have done with it. */
  const keep = (table: string, userId: number, roleId: number, isKept: boolean) => {
    users.checkMayAct(userId);
    if (isKept) {
      checkRoleVisible(service, userId, roleId);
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

  members
    .post('/community/roles/:id{\\d+}/like', async (context) => {
      const { userId } = context.var;
      const { liked } = await bodyOf(context, v.object({ liked: v.boolean() }));
      const roleId = idOf(context);
      keep('role_likes', userId, roleId, liked);
      const [role] = isRoleVisible(service, userId, roleId)
        ? rolesOf(service, context, userId, [roleId])
        : [];
      return ok(context, { liked, likeCount: role?.stats.likeCount });
    })
    .post('/community/roles/:id{\\d+}/library', (context) => {
      keep('role_library', context.var.userId, idOf(context), true);
      return ok(context, { role: roleOf(service, context, context.var.userId, idOf(context)) });
    })
    .post('/community/roles/:id{\\d+}/library/remove', (context) => {
      const { userId } = context.var;
      const roleId = idOf(context);
      keep('role_library', userId, roleId, false);
      if (isRoleVisible(service, userId, roleId))
        return ok(context, { role: roleOf(service, context, userId, roleId) });
      // To who doesn't see it, it is gone.
      const role = { roleId: String(roleId), status: 'deleted', permissions: { canView: false } };
      return ok(context, { role });
    })
    .post('/community/roles/:id{\\d+}/cocreate/canvas', (context) => {
      const { userId } = context.var;
      checkRoleVisible(service, userId, idOf(context));
      const [role] = rolesOf(service, context, userId, [idOf(context)]);
      if (!role!.permissions.canCocreate) throw new Refusal(400, '该角色暂不支持共创');
      const pictures = [role!.threeView, ...role!.media.filter((item) => item.mediaType === 'image')];
      const referenceImageUrls = pictures.flatMap((item) => item?.url ?? []);
      return ok(context, { roleId: role!.roleId, referenceImageUrls, canvasWidth: 0, canvasHeight: 0, role });
    });
};
