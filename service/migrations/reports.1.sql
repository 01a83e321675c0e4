create table reports (
  id integer primary key,
  user_id integer not null,
  target_type integer not null,
  target_id integer not null,
  reason text not null,
  images text not null,
  created_at text not null
);
create index reports_of_user on reports (user_id);
