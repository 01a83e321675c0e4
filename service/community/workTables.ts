import { countRows } from '../store.ts';

/*
 * "fresh" and "heat" are what lists are ordered by; the last three digits make them unique, so that they also tell a
 * place in a list. A work is as hot as one that is so much newer: by 6 hours with the first like, with the third, the
 * seventh and so on. Who publishes much in a day gets every next work 3 hours lower, so that no list is full of one
 * author.
 */
const tables = `
  create table works (
    id integer primary key autoincrement,
    user_id integer not null,
    request_id text,
    type integer not null,
    visibility integer not null default 1,
    audit_status integer not null default 1,
    published_at integer not null,
    updated_at integer not null default 0,
    crowd integer not null,
    is_pinned integer not null default 0,
    view_count integer not null default 0,
    like_count integer not null default 0,
    collect_count integer not null default 0,
    comment_count integer not null default 0,
    is_open integer as (visibility = 1 and audit_status = 1),
    fresh integer as (published_at * 1000 + id % 1000),
    shelf integer as (fresh + is_pinned * 4503599627370496),
    heat integer as (cast(published_at + 21600000 * log2(1 + like_count + 2 * collect_count + comment_count)
      - 10800000 * crowd as integer) * 1000 + id % 1000),
    audit_reason text,
    title text not null default '',
    intro text not null default '',
    cover text not null default '',
    cover_width integer not null default 0,
    cover_height integer not null default 0,
    video text not null,
    statement text not null default '{}',
    blocks text not null default '[]',
    unique (user_id, request_id)
  );
  create index works_by_heat on works (heat, user_id) where is_open = 1;
  create index works_by_age on works (fresh, user_id) where is_open = 1;
  create index works_of_author on works (user_id, shelf);
  create index open_works_of_author on works (user_id, fresh, like_count) where is_open = 1;

  create table work_tags (
    work_id integer not null,
    tag_id integer not null,
    heat integer not null,
    fresh integer not null,
    primary key (work_id, tag_id)
  ) without rowid;
  create index work_tags_by_heat on work_tags (tag_id, heat);
  create index work_tags_by_age on work_tags (tag_id, fresh);
  ${countRows('work_tags', 'tag_id', 'tags.work_count')}
  ${['insert', 'delete']
    .map((event) => {
      const [row, sign] = event === 'insert' ? ['new', '+'] : ['old', '-'];
      return `create trigger work_tags_${event}_sums after ${event} on work_tags begin
        update tags set view_count = tags.view_count ${sign} works.view_count,
          interaction_count = interaction_count ${sign} (like_count + collect_count + comment_count)
        from works where tags.id = ${row}.tag_id and works.id = ${row}.work_id;
      end;`;
    })
    .join('')}
  create trigger works_tell_tags
  after update of published_at, view_count, like_count, collect_count, comment_count on works begin
    update work_tags set heat = new.heat, fresh = new.fresh where work_id = new.id;
    update tags set view_count = view_count + new.view_count - old.view_count,
      interaction_count = interaction_count + new.like_count + new.collect_count + new.comment_count
        - old.like_count - old.collect_count - old.comment_count
    where id in (select tag_id from work_tags where work_id = new.id);
  end;

  create table work_roles (
    id integer primary key,
    work_id integer not null,
    role_id text not null,
    unique (work_id, role_id)
  );
  create index work_roles_of_role on work_roles (role_id, work_id);

  create trigger works_take_along before delete on works begin
    delete from work_tags where work_id = old.id;
    delete from work_roles where work_id = old.id;
  end;`;

/** Roles have numbers, and gain heat from the works that show them at that time. */
const datedRoles = `
  drop table work_roles;
  create table work_roles (
    id integer primary key,
    work_id integer not null,
    role_id integer not null,
    at integer not null,
    unique (work_id, role_id)
  );
  create index work_roles_of_role on work_roles (role_id, work_id);`;

/** Tags count only works that everybody may see, however that changes. */
const openWorksOfTags = `
  drop trigger work_tags_insert_work_count;
  drop trigger work_tags_delete_work_count;
  drop trigger work_tags_insert_sums;
  drop trigger work_tags_delete_sums;
  drop trigger works_tell_tags;
  ${['insert', 'delete']
    .map((event) => {
      const [row, sign] = event === 'insert' ? ['new', '+'] : ['old', '-'];
      return `create trigger work_tags_${event}_counts after ${event} on work_tags begin
        update tags set work_count = work_count ${sign} 1, view_count = tags.view_count ${sign} works.view_count,
          interaction_count = interaction_count ${sign} (like_count + collect_count + comment_count)
        from works where tags.id = ${row}.tag_id and works.id = ${row}.work_id and is_open = 1;
      end;`;
    })
    .join('')}
  create trigger works_tell_tags
  after update of published_at, visibility, audit_status, view_count, like_count, collect_count, comment_count on works
  begin
    update work_tags set heat = new.heat, fresh = new.fresh where work_id = new.id;
    update tags set work_count = work_count + new.is_open - old.is_open,
      view_count = view_count + new.is_open * new.view_count - old.is_open * old.view_count,
      interaction_count = interaction_count
        + new.is_open * (new.like_count + new.collect_count + new.comment_count)
        - old.is_open * (old.like_count + old.collect_count + old.comment_count)
    where id in (select tag_id from work_tags where work_id = new.id);
  end;
  update tags set (work_count, view_count, interaction_count) = (
    select count(*), coalesce(sum(works.view_count), 0), coalesce(sum(like_count + collect_count + comment_count), 0)
    from work_tags join works on works.id = work_id where tag_id = tags.id and is_open = 1);`;

/** The steps of the migration. */
export const workTables = [
  tables,
  datedRoles,
  "alter table works add column source text not null default ''",
  'alter table work_tags add column place integer not null default 0',
  openWorksOfTags,
];
