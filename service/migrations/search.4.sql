-- Works wait in a queue until they are indexed: a long text takes 50 ms. Without a copy of the words, deleting is fast.
drop trigger works_search_insert;
drop trigger works_search_update;
drop trigger works_search_delete;
drop trigger work_tags_search_insert;
drop trigger work_tags_search_delete;
drop trigger users_works_search;
drop table works_search;

create virtual table works_search using fts5 (title, tags, content, author,
    tokenize = 'unicode61 remove_diacritics 0', prefix = '1', content = '', contentless_delete = 1);

create table works_to_index (work_id integer primary key);
insert into works_to_index select id from works;

create trigger works_search_insert after insert on works begin
  insert or ignore into works_to_index values (new.id);
end;

create trigger works_search_update after update of title, intro, blocks on works begin
  insert or ignore into works_to_index values (new.id);
end;

create trigger works_search_delete after delete on works begin
  delete from works_search where rowid = old.id;
end;

create trigger work_tags_search_insert after insert on work_tags begin
  insert or ignore into works_to_index values (new.work_id);
end;

create trigger work_tags_search_delete after delete on work_tags begin
  insert or ignore into works_to_index values (old.work_id);
end;

create trigger users_works_search after update of nickname on users when new.nickname is not old.nickname begin
  insert or ignore into works_to_index select id from works where user_id = new.id;
end;
