create table feedback (
  id integer primary key autoincrement,
  user_id integer not null,
  categories text not null,
  content text not null,
  images text not null,
  circumstances text not null,
  created_at text not null
);
create index feedback_of_user on feedback (user_id);
