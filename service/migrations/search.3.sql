-- Works are found by the nickname of their author, too.
drop trigger works_search_insert;
drop trigger works_search_update;
drop trigger works_search_delete;
drop table works_search;

create virtual table works_search using fts5 (title, tags, content, author,
    tokenize = 'unicode61 remove_diacritics 0', prefix = '1', columnsize = 0);
insert into works_search (rowid, title, tags, content, author)
  select id, search_tokens(works.title),
    search_tokens((select group_concat(name, ' ') from work_tags join tags on tags.id = tag_id
        where work_id = works.id)),
    search_tokens(works.intro || ' ' || coalesce((select group_concat(value ->> 'text', ' ')
          from json_each(works.blocks) where value ->> 'type' = 1), '')),
    search_tokens(coalesce((select nickname from users where id = works.user_id), ''))
  from works;

create trigger works_search_insert after insert on works begin
  insert into works_search (rowid, title, tags, content, author)
    values (new.id, search_tokens(new.title),
        search_tokens((select group_concat(name, ' ') from work_tags join tags on tags.id = tag_id
            where work_id = new.id)),
        search_tokens(new.intro || ' ' || coalesce((select group_concat(value ->> 'text', ' ')
              from json_each(new.blocks) where value ->> 'type' = 1), '')),
        search_tokens(coalesce((select nickname from users where id = new.user_id), '')));
end;

create trigger works_search_update after update of title, intro, blocks on works begin
  update works_search
    set title = search_tokens(new.title),
      tags = search_tokens((select group_concat(name, ' ') from work_tags join tags on tags.id = tag_id
          where work_id = new.id)),
      content = search_tokens(new.intro || ' ' || coalesce((select group_concat(value ->> 'text', ' ')
            from json_each(new.blocks) where value ->> 'type' = 1), '')),
      author = search_tokens(coalesce((select nickname from users where id = new.user_id), ''))
    where rowid = new.id;
end;

create trigger works_search_delete after delete on works begin
  delete from works_search where rowid = old.id;
end;

create trigger users_works_search after update of nickname on users when new.nickname is not old.nickname begin
  update works_search set author = search_tokens(new.nickname)
    where rowid in (select id from works where user_id = new.id);
end;
