create table if not exists sessions (
  id integer primary key autoincrement,
  user_id integer not null,
  device_id text not null,
  device_kind text not null,
  access text unique,
  access_ends integer,
  refresh text unique,
  refresh_ends integer,
  former_refresh text unique,
  is_replaced integer not null default 0
);
create index if not exists sessions_of_user on sessions (user_id);
