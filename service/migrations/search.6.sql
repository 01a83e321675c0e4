-- Only public roles can be found.
drop trigger roles_search_insert;
drop trigger roles_search_update;

create trigger roles_search_insert after insert on roles begin
  insert into roles_search (rowid, name, one_liner, description)
    select new.id, search_tokens(new.name), search_tokens(new.one_liner), search_tokens(new.description)
    where new.privacy = 'public';
end;

create trigger roles_search_update after update of name, one_liner, description, privacy on roles begin
  delete from roles_search where rowid = new.id;
  insert into roles_search (rowid, name, one_liner, description)
    select new.id, search_tokens(new.name), search_tokens(new.one_liner), search_tokens(new.description)
    where new.privacy = 'public';
end;

update roles set privacy = 'private' where status = 'deleted';
delete from roles_search where rowid in (select id from roles where privacy = 'private');
