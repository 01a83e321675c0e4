create virtual table works_search using fts5 (title, tags, content, tokenize = 'unicode61 remove_diacritics 0',
    prefix = '1', columnsize = 0);
insert into works_search (rowid, title, tags, content)
  select id, search_tokens(works.title),
    search_tokens((select group_concat(name, ' ') from work_tags join tags on tags.id = tag_id
        where work_id = works.id)),
    search_tokens(works.intro || ' ' || coalesce((select group_concat(value ->> 'text', ' ')
          from json_each(works.blocks) where value ->> 'type' = 1), ''))
  from works;

create trigger works_search_insert after insert on works begin
  insert into works_search (rowid, title, tags, content)
    values (new.id, search_tokens(new.title),
        search_tokens((select group_concat(name, ' ') from work_tags join tags on tags.id = tag_id
            where work_id = new.id)),
        search_tokens(new.intro || ' ' || coalesce((select group_concat(value ->> 'text', ' ')
              from json_each(new.blocks) where value ->> 'type' = 1), '')));
end;

create trigger works_search_update after update of title, intro, blocks on works begin
  update works_search
    set title = search_tokens(new.title),
      tags = search_tokens((select group_concat(name, ' ') from work_tags join tags on tags.id = tag_id
          where work_id = new.id)),
      content = search_tokens(new.intro || ' ' || coalesce((select group_concat(value ->> 'text', ' ')
            from json_each(new.blocks) where value ->> 'type' = 1), ''))
    where rowid = new.id;
end;

create trigger works_search_delete after delete on works begin
  delete from works_search where rowid = old.id;
end;

create trigger work_tags_search_insert after insert on work_tags begin
  update works_search
    set tags = search_tokens((select group_concat(name, ' ') from work_tags join tags on tags.id = tag_id
          where work_id = new.work_id))
    where rowid = new.work_id;
end;

create trigger work_tags_search_delete after delete on work_tags begin
  update works_search
    set tags = search_tokens((select group_concat(name, ' ') from work_tags join tags on tags.id = tag_id
          where work_id = old.work_id))
    where rowid = old.work_id;
end;

create virtual table users_search using fts5 (nickname, zenva_id, bio,
    tokenize = 'unicode61 remove_diacritics 0', prefix = '1', columnsize = 0);
insert into users_search (rowid, nickname, zenva_id, bio)
  select id, search_tokens(users.nickname), search_tokens(users.zenva_id), search_tokens(users.bio) from users;

create trigger users_search_insert after insert on users begin
  insert into users_search (rowid, nickname, zenva_id, bio)
    values (new.id, search_tokens(new.nickname), search_tokens(new.zenva_id), search_tokens(new.bio));
end;

create trigger users_search_update after update of nickname, zenva_id, bio on users begin
  update users_search
    set nickname = search_tokens(new.nickname), zenva_id = search_tokens(new.zenva_id),
      bio = search_tokens(new.bio)
    where rowid = new.id;
end;

create trigger users_search_delete after delete on users begin
  delete from users_search where rowid = old.id;
end;

create virtual table roles_search using fts5 (name, one_liner, description,
    tokenize = 'unicode61 remove_diacritics 0', prefix = '1', columnsize = 0);
insert into roles_search (rowid, name, one_liner, description)
  select id, search_tokens(roles.name), search_tokens(roles.one_liner), search_tokens(roles.description)
  from roles;

create trigger roles_search_insert after insert on roles begin
  insert into roles_search (rowid, name, one_liner, description)
    values (new.id, search_tokens(new.name), search_tokens(new.one_liner), search_tokens(new.description));
end;

create trigger roles_search_update after update of name, one_liner, description on roles begin
  update roles_search
    set name = search_tokens(new.name), one_liner = search_tokens(new.one_liner),
      description = search_tokens(new.description)
    where rowid = new.id;
end;

create trigger roles_search_delete after delete on roles begin
  delete from roles_search where rowid = old.id;
end;

create virtual table tags_search using fts5 (name, tokenize = 'unicode61 remove_diacritics 0', prefix = '1',
    columnsize = 0);
insert into tags_search (rowid, name) select id, search_tokens(tags.name) from tags;

create trigger tags_search_insert after insert on tags begin
  insert into tags_search (rowid, name) values (new.id, search_tokens(new.name));
end;

create trigger tags_search_update after update of name on tags begin
  update tags_search set name = search_tokens(new.name) where rowid = new.id;
end;

create trigger tags_search_delete after delete on tags begin
  delete from tags_search where rowid = old.id;
end;

create index users_by_followers on users (follower_count);
create index tags_by_interactions on tags (interaction_count);
