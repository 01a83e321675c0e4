import { countRows } from '../store.ts';
import { periodOf } from './roleRecords.ts';

/** The periods in whose ranks something of that time counts. */
const periodsOf = (time: string) =>
  Object.values(periodOf)
    .map((period) => `select ${period(`${time} / 1000, 'unixepoch'`)} as period`)
    .join(' union all ');

/** A role gains heat with each like, each library that takes it in, and each work that shows it. */
const heats = { role_likes: 1, role_library: 2, work_roles: 3 };

const tables = `
  create table roles (
    id integer primary key autoincrement,
    user_id integer not null,
    request_id text,
    status text not null default 'published',
    privacy text not null default 'private',
    cocreate_enabled integer not null default 0,
    created_at integer not null,
    updated_at integer not null default 0,
    like_count integer not null default 0,
    fan_count integer not null default 0,
    creation_count integer not null default 0,
    rejected_reason text,
    name text not null default '',
    one_liner text not null default '',
    description text not null default '',
    avatar text not null default '',
    media text not null default '[]',
    unique (user_id, request_id)
  );
  create index roles_of_user on roles (user_id, id);
  ${['role_likes', 'role_library']
    .map(
      (table) => `
      create table ${table} (
        id integer primary key autoincrement,
        user_id integer not null,
        role_id integer not null,
        at integer not null,
        unique (role_id, user_id)
      );
      create index ${table}_of_user on ${table} (user_id, id);`,
    )
    .join('')}
  ${countRows('role_likes', 'role_id', 'roles.like_count')}
  ${countRows('role_library', 'role_id', 'roles.fan_count')}
  ${countRows('work_roles', 'role_id', 'roles.creation_count')}

  create table role_heat (
    period text not null,
    role_id integer not null,
    heat integer not null,
    primary key (period, role_id)
  ) without rowid;
  create index role_ranks on role_heat (period, heat);
  ${Object.entries(heats)
    .map(
      ([table, heat]) => `
      create trigger ${table}_heat after insert on ${table} begin
        insert into role_heat (period, role_id, heat)
        select period, new.role_id, ${heat} from (${periodsOf('new.at')}) where true
        on conflict do update set heat = heat + excluded.heat;
      end;
      create trigger ${table}_cool after delete on ${table} begin
        update role_heat set heat = heat - ${heat}
        where role_id = old.role_id and period in (${periodsOf('old.at')});
      end;`,
    )
    .join('')}
  create trigger roles_take_along after delete on roles begin
    delete from role_likes where role_id = old.id;
    delete from role_library where role_id = old.id;
    delete from work_roles where role_id = old.id;
    delete from role_heat where role_id = old.id;
  end;`;

/** Only works that everybody may see count for the roles that they show, however that changes. */
const openWorksCount = `
  drop trigger work_roles_insert_creation_count;
  drop trigger work_roles_delete_creation_count;
  drop trigger work_roles_heat;
  drop trigger work_roles_cool;
  alter table work_roles add column counts integer not null default 0;
  update work_roles set counts = 1;

  create trigger work_roles_begin after insert on work_roles begin
    update work_roles set counts = (select is_open from works where id = new.work_id) where id = new.id;
  end;
  create trigger works_show_roles after update of visibility, audit_status on works
  when new.is_open <> old.is_open begin
    update work_roles set counts = new.is_open where work_id = new.id;
  end;
  create trigger work_roles_count after update of counts on work_roles when new.counts > old.counts begin
    update roles set creation_count = creation_count + 1 where id = new.role_id;
    insert into role_heat (period, role_id, heat)
    select period, new.role_id, ${heats.work_roles} from (${periodsOf('new.at')}) where true
    on conflict do update set heat = heat + excluded.heat;
  end;
  ${[
    ['hide', 'update of counts', 'new.counts < old.counts'],
    ['end', 'delete', 'old.counts'],
  ]
    .map(
      ([name, event, condition]) => `
      create trigger work_roles_${name} after ${event} on work_roles when ${condition} begin
        update roles set creation_count = creation_count - 1 where id = old.role_id;
        update role_heat set heat = heat - ${heats.work_roles}
        where role_id = old.role_id and period in (${periodsOf('old.at')});
      end;`,
    )
    .join('')}
  update work_roles set counts = (select is_open from works where id = work_id);`;

/** The steps of the migration. */
export const roleTables = [tables, 'create index role_heat_of_role on role_heat (role_id)', openWorksCount];
