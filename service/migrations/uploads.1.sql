-- Deleted roles have no pictures any more.
update roles set avatar = '', media = '[]' where status = 'deleted';

-- The rows that show people's pictures and videos.
create view file_references (place, row_id, key) as
  select * from (
    select 'users', id, avatar as key from users
    union all select 'users', id, background from users
    union all select 'works', id, video from works
    union all select 'works', works.id, atom from works, json_tree(iif(json_valid(blocks), blocks, '[]')) tree
      where tree.key = 'objectKey'
    union all select 'roles', id, avatar from roles
    union all select 'roles', roles.id, atom from roles, json_tree(iif(json_valid(media), media, '[]')) tree
      where tree.key in ('objectKey', 'coverObjectKey')
    union all select 'comments', comments.id, value from comments, json_each(iif(json_valid(images), images, '[]'))
    union all select 'reports', reports.id, value from reports, json_each(iif(json_valid(images), images, '[]'))
    union all select 'feedback', feedback.id, value from feedback, json_each(iif(json_valid(images), images, '[]')))
  where key <> '';

-- Why uploaded files are kept. A reference counts for seven more days after it has gone, and so does an upload that
-- nothing refers to yet. `ends_at` is null until then. Files are deleted once their last row has ended.
create table file_uses (
  place text not null,
  row_id integer not null,
  key text not null,
  size integer not null default 0,
  ends_at integer,
  primary key (place, row_id, key)
) without rowid;
create index file_uses_of_key on file_uses (key);
create index file_uses_by_end on file_uses (ends_at) where ends_at is not null;

insert or ignore into file_uses (place, row_id, key) select * from file_references;

create trigger users_use_files after insert on users begin
  insert into file_uses (place, row_id, key) select * from file_references where place = 'users' and row_id = new.id
    on conflict do update set ends_at = null;
end;

create trigger users_change_files after update of avatar, background on users begin
  update file_uses set ends_at = unixepoch() * 1000 + 604800000
    where place = 'users' and row_id = new.id and ends_at is null;
  insert into file_uses (place, row_id, key) select * from file_references where place = 'users' and row_id = new.id
    on conflict do update set ends_at = null;
end;

create trigger works_use_files after insert on works begin
  insert into file_uses (place, row_id, key) select * from file_references where place = 'works' and row_id = new.id
    on conflict do update set ends_at = null;
end;

create trigger works_change_files after update of video, blocks on works begin
  update file_uses set ends_at = unixepoch() * 1000 + 604800000
    where place = 'works' and row_id = new.id and ends_at is null;
  insert into file_uses (place, row_id, key) select * from file_references where place = 'works' and row_id = new.id
    on conflict do update set ends_at = null;
end;

create trigger works_leave_files after delete on works begin
  update file_uses set ends_at = unixepoch() * 1000 + 604800000
    where place = 'works' and row_id = old.id and ends_at is null;
end;

create trigger roles_use_files after insert on roles begin
  insert into file_uses (place, row_id, key) select * from file_references where place = 'roles' and row_id = new.id
    on conflict do update set ends_at = null;
end;

create trigger roles_change_files after update of avatar, media on roles begin
  update file_uses set ends_at = unixepoch() * 1000 + 604800000
    where place = 'roles' and row_id = new.id and ends_at is null;
  insert into file_uses (place, row_id, key) select * from file_references where place = 'roles' and row_id = new.id
    on conflict do update set ends_at = null;
end;

create trigger roles_leave_files after delete on roles begin
  update file_uses set ends_at = unixepoch() * 1000 + 604800000
    where place = 'roles' and row_id = old.id and ends_at is null;
end;

create trigger comments_use_files after insert on comments begin
  insert into file_uses (place, row_id, key) select * from file_references where place = 'comments' and row_id = new.id
    on conflict do update set ends_at = null;
end;

create trigger comments_change_files after update of images on comments begin
  update file_uses set ends_at = unixepoch() * 1000 + 604800000
    where place = 'comments' and row_id = new.id and ends_at is null;
  insert into file_uses (place, row_id, key) select * from file_references where place = 'comments' and row_id = new.id
    on conflict do update set ends_at = null;
end;

create trigger comments_leave_files after delete on comments begin
  update file_uses set ends_at = unixepoch() * 1000 + 604800000
    where place = 'comments' and row_id = old.id and ends_at is null;
end;

create trigger reports_use_files after insert on reports begin
  insert into file_uses (place, row_id, key) select * from file_references where place = 'reports' and row_id = new.id
    on conflict do update set ends_at = null;
end;

create trigger reports_leave_files after delete on reports begin
  update file_uses set ends_at = unixepoch() * 1000 + 604800000
    where place = 'reports' and row_id = old.id and ends_at is null;
end;

create trigger feedback_use_files after insert on feedback begin
  insert into file_uses (place, row_id, key) select * from file_references where place = 'feedback' and row_id = new.id
    on conflict do update set ends_at = null;
end;

create trigger feedback_leave_files after delete on feedback begin
  update file_uses set ends_at = unixepoch() * 1000 + 604800000
    where place = 'feedback' and row_id = old.id and ends_at is null;
end;
