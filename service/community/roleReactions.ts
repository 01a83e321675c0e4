import * as v from 'valibot';
import { badRequest, bodyOf, idOf, ok } from '../reply.ts';
import type { Family } from '../service.ts';
import { checkRoleVisible, isRoleVisible, roleOf } from './roleRecords.ts';

/** Liking other people's roles, adding them to the library, and drawing them. */
export const roleReactions: Family = (service, { members }) => {
  const { store, users } = service;

  /** Users can undo this even if they may no longer see the role. */
  const set = (table: string, userId: number, roleId: number, isSet: boolean) => {
    users.checkMayAct(userId);
    if (isSet) {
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
      set('role_likes', userId, roleId, liked);
      const role = isRoleVisible(service, userId, roleId)
        ? roleOf(service, context, userId, roleId)
        : undefined;
      return ok(context, { liked, likeCount: role?.stats.likeCount });
    })
    .post('/community/roles/:id{\\d+}/library', (context) => {
      set('role_library', context.var.userId, idOf(context), true);
      return ok(context, { role: roleOf(service, context, context.var.userId, idOf(context)) });
    })
    .post('/community/roles/:id{\\d+}/library/remove', (context) => {
      const { userId } = context.var;
      const roleId = idOf(context);
      set('role_library', userId, roleId, false);
      if (isRoleVisible(service, userId, roleId)) {
        return ok(context, { role: roleOf(service, context, userId, roleId) });
      }
      // The role is hidden from the user, so the answer only says that it is gone.
      const role = { roleId: String(roleId), status: 'deleted', permissions: { canView: false } };
      return ok(context, { role });
    })
    .post('/community/roles/:id{\\d+}/cocreate/canvas', (context) => {
      const { userId } = context.var;
      checkRoleVisible(service, userId, idOf(context));
      const role = roleOf(service, context, userId, idOf(context));
      if (!role.permissions.canCocreate) throw badRequest('该角色暂不支持共创');
      const pictures = [role.threeView, ...role.media.filter((item) => item.mediaType === 'image')];
      const referenceImageUrls = pictures.flatMap((item) => item?.url ?? []);
      return ok(context, { roleId: role.roleId, referenceImageUrls, canvasWidth: 0, canvasHeight: 0, role });
    });
};
