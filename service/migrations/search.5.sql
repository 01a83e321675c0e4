-- Only public works and their tags can be found, so nobody can slow down searches with hidden ones. Tags wait in a
-- queue, too, which also deletes unused ones.
drop trigger tags_search_insert;
drop trigger tags_search_update;
drop trigger tags_search_delete;
drop trigger work_tags_search_delete;
drop trigger works_search_update;
drop table tags_search;

create virtual table tags_search using fts5 (name, tokenize = 'unicode61 remove_diacritics 0', prefix = '1',
    content = '', contentless_delete = 1);

create table tags_to_index (tag_id integer primary key);
insert into tags_to_index select id from tags;
insert or ignore into works_to_index select id from works where is_open = 0;

create trigger tags_search_insert after insert on tags begin
  insert or ignore into tags_to_index values (new.id);
end;

create trigger tags_search_update after update of name, is_trending, work_count on tags
  when (new.name, new.is_trending, new.work_count) is not (old.name, old.is_trending, old.work_count)
begin
  insert or ignore into tags_to_index values (new.id);
end;

create trigger tags_search_delete after delete on tags begin
  delete from tags_search where rowid = old.id;
end;

create trigger work_tags_search_delete after delete on work_tags begin
  insert or ignore into works_to_index values (old.work_id);
  insert or ignore into tags_to_index values (old.tag_id);
end;

create trigger works_search_update after update of title, intro, blocks, visibility, audit_status on works begin
  insert or ignore into works_to_index values (new.id);
end;
