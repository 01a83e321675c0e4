import type { Context } from 'hono';
import * as v from 'valibot';
import { readIds } from '../paging.ts';
import { idOf, ok, queryOf } from '../reply.ts';
import type { Family, Service } from '../service.ts';
import { hiddenPeople } from './personRecords.ts';
import { checkRoleVisible, openRoles, rolesOf, visibleRoles } from './roleRecords.ts';
import { visibleWorks, workBytes, worksOf } from './workRecords.ts';

/** Loads a page of roles. The SQL follows the rules of `readIds`. */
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

/** The roles that a user has liked, or added to their library. */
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

/** Lists of roles, and of the works that show a role. */
export const roleLists: Family = (service, { guests, members }) => {
  const { store, sessions } = service;

  guests
    .get('/community/users/:id{\\d+}/roles', (context) => {
      const sql = `select id, id as place from roles where user_id = ?4 and id < ?2
        and ${openRoles} and user_id not in ${hiddenPeople} order by id desc limit ?3`;
      return ok(context, rolePage(service, context, sessions.viewerId(context), sql, idOf(context)));
    })
    .get('/community/roles/:id{\\d+}/works', (context) => {
      const viewerId = sessions.viewerId(context);
      const roleId = idOf(context);
      checkRoleVisible(service, viewerId, roleId);
      const { tab } = queryOf(context, v.object({ tab: v.optional(v.literal('mine')) }));
      const page = readIds(
        store,
        context,
        viewerId,
        `select works.id, work_id as place, ${workBytes} from work_roles join works on works.id = work_id
         where role_id = ?4 and work_id < ?2 and ${tab ? 'works.user_id = ?1' : visibleWorks}
         order by work_id desc limit ?3`,
        roleId,
      );
      return ok(context, { ...page, items: worksOf(service, context, viewerId, page.items) });
    });

  members
    .get('/community/roles/mine', (context) => {
      const sql = `select id, id as place from roles
        where user_id = ?1 and id < ?2 and status <> 'deleted' order by id desc limit ?3`;
      return ok(context, rolePage(service, context, context.var.userId, sql));
    })
    .get('/community/roles/library', (context) =>
      ok(context, keptRoles(service, context, context.var.userId, 'role_library')),
    );
};
