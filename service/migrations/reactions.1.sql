create table work_likes (
  id integer primary key autoincrement,
  user_id integer not null,
  work_id integer not null,
  unique (work_id, user_id)
);
create index work_likes_of_user on work_likes (user_id, id);

create trigger work_likes_insert_like_count after insert on work_likes begin
  update works set like_count = like_count + 1 where id = new.work_id;
end;

create trigger work_likes_delete_like_count after delete on work_likes begin
  update works set like_count = like_count - 1 where id = old.work_id;
end;

create trigger work_likes_end_with_works after delete on works begin
  delete from work_likes where work_id = old.id;
end;

create table collects (
  id integer primary key autoincrement,
  user_id integer not null,
  work_id integer not null,
  unique (work_id, user_id)
);
create index collects_of_user on collects (user_id, id);

create trigger collects_insert_collect_count after insert on collects begin
  update works set collect_count = collect_count + 1 where id = new.work_id;
end;

create trigger collects_delete_collect_count after delete on collects begin
  update works set collect_count = collect_count - 1 where id = old.work_id;
end;

create trigger collects_end_with_works after delete on works begin
  delete from collects where work_id = old.id;
end;
