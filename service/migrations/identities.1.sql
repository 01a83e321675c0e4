create table if not exists identities (
  kind text not null,
  key text not null,
  name text not null,
  user_id integer not null,
  changed_at integer,
  primary key (kind, key),
  unique (user_id, kind)
);
