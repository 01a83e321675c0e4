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

create trigger work_tags_insert_work_count after insert on work_tags begin
  update tags set work_count = work_count + 1 where id = new.tag_id;
end;

create trigger work_tags_delete_work_count after delete on work_tags begin
  update tags set work_count = work_count - 1 where id = old.tag_id;
end;

create trigger work_tags_insert_sums after insert on work_tags begin
  update tags
    set view_count = tags.view_count + works.view_count,
      interaction_count = interaction_count + (like_count + collect_count + comment_count)
    from works where tags.id = new.tag_id and works.id = new.work_id;
end;

create trigger work_tags_delete_sums after delete on work_tags begin
  update tags
    set view_count = tags.view_count - works.view_count,
      interaction_count = interaction_count - (like_count + collect_count + comment_count)
    from works where tags.id = old.tag_id and works.id = old.work_id;
end;

create trigger works_tell_tags after update of published_at, view_count, like_count, collect_count,
  comment_count on works
begin
  update work_tags set heat = new.heat, fresh = new.fresh where work_id = new.id;
  update tags
    set view_count = view_count + new.view_count - old.view_count,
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
end;
