create table seen_works (
  user_id integer not null,
  work_id integer not null,
  at integer not null,
  primary key (user_id, work_id)
) without rowid;
create index seen_works_by_age on seen_works (at);
