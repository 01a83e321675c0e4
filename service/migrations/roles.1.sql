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

create table role_likes (
  id integer primary key autoincrement,
  user_id integer not null,
  role_id integer not null,
  at integer not null,
  unique (role_id, user_id)
);
create index role_likes_of_user on role_likes (user_id, id);

create table role_library (
  id integer primary key autoincrement,
  user_id integer not null,
  role_id integer not null,
  at integer not null,
  unique (role_id, user_id)
);
create index role_library_of_user on role_library (user_id, id);

create trigger role_likes_insert_like_count after insert on role_likes begin
  update roles set like_count = like_count + 1 where id = new.role_id;
end;

create trigger role_likes_delete_like_count after delete on role_likes begin
  update roles set like_count = like_count - 1 where id = old.role_id;
end;

create trigger role_library_insert_fan_count after insert on role_library begin
  update roles set fan_count = fan_count + 1 where id = new.role_id;
end;

create trigger role_library_delete_fan_count after delete on role_library begin
  update roles set fan_count = fan_count - 1 where id = old.role_id;
end;

create trigger work_roles_insert_creation_count after insert on work_roles begin
  update roles set creation_count = creation_count + 1 where id = new.role_id;
end;

create trigger work_roles_delete_creation_count after delete on work_roles begin
  update roles set creation_count = creation_count - 1 where id = old.role_id;
end;

create table role_heat (
  period text not null,
  role_id integer not null,
  heat integer not null,
  primary key (period, role_id)
) without rowid;
create index role_ranks on role_heat (period, heat);

create trigger role_likes_heat after insert on role_likes begin
  insert into role_heat (period, role_id, heat)
    select period, new.role_id, 1
    from (select strftime('%G-W%V', new.at / 1000, 'unixepoch', '+8 hours') as period
        union all select strftime('%Y-%m', new.at / 1000, 'unixepoch', '+8 hours') as period
        union all select 'total' as period)
    where true
    on conflict do update set heat = heat + excluded.heat;
end;

create trigger role_likes_cool after delete on role_likes begin
  update role_heat set heat = heat - 1
    where role_id = old.role_id
      and period in (select strftime('%G-W%V', old.at / 1000, 'unixepoch', '+8 hours') as period
        union all select strftime('%Y-%m', old.at / 1000, 'unixepoch', '+8 hours') as period
        union all select 'total' as period);
end;

create trigger role_library_heat after insert on role_library begin
  insert into role_heat (period, role_id, heat)
    select period, new.role_id, 2
    from (select strftime('%G-W%V', new.at / 1000, 'unixepoch', '+8 hours') as period
        union all select strftime('%Y-%m', new.at / 1000, 'unixepoch', '+8 hours') as period
        union all select 'total' as period)
    where true
    on conflict do update set heat = heat + excluded.heat;
end;

create trigger role_library_cool after delete on role_library begin
  update role_heat set heat = heat - 2
    where role_id = old.role_id
      and period in (select strftime('%G-W%V', old.at / 1000, 'unixepoch', '+8 hours') as period
        union all select strftime('%Y-%m', old.at / 1000, 'unixepoch', '+8 hours') as period
        union all select 'total' as period);
end;

create trigger work_roles_heat after insert on work_roles begin
  insert into role_heat (period, role_id, heat)
    select period, new.role_id, 3
    from (select strftime('%G-W%V', new.at / 1000, 'unixepoch', '+8 hours') as period
        union all select strftime('%Y-%m', new.at / 1000, 'unixepoch', '+8 hours') as period
        union all select 'total' as period)
    where true
    on conflict do update set heat = heat + excluded.heat;
end;

create trigger work_roles_cool after delete on work_roles begin
  update role_heat set heat = heat - 3
    where role_id = old.role_id
      and period in (select strftime('%G-W%V', old.at / 1000, 'unixepoch', '+8 hours') as period
        union all select strftime('%Y-%m', old.at / 1000, 'unixepoch', '+8 hours') as period
        union all select 'total' as period);
end;

create trigger roles_take_along after delete on roles begin
  delete from role_likes where role_id = old.id;
  delete from role_library where role_id = old.id;
  delete from work_roles where role_id = old.id;
  delete from role_heat where role_id = old.id;
end;
