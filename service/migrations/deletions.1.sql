create table if not exists deletions (
  user_id integer primary key,
  requested_at integer not null,
  ends_at integer not null,
  canceled_at integer,
  finalized_at integer,
  last_session integer not null
);
