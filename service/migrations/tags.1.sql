create table tags (
  id integer primary key autoincrement,
  key text not null unique,
  name text not null,
  is_trending integer not null default 0,
  work_count integer not null default 0,
  view_count integer not null default 0,
  interaction_count integer not null default 0
);
create index tags_by_use on tags (is_trending, work_count);
