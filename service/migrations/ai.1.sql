create table ai_generated (
  file_name text primary key,
  user_id integer not null
) without rowid;
create index ai_generated_of_user on ai_generated (user_id);
