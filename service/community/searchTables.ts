/** The index of a table follows it by triggers: its texts, in SQL on the row. */
function indexOf(table: string, texts: Readonly<Record<string, string>>, watched: string): string {
  const columns = Object.keys(texts).join(', ');
  const tokens = (row: string) =>
    Object.values(texts).map((text) => `search_tokens(${text.replaceAll('ROW', row)})`);
  const changes = Object.keys(texts).map((column, index) => `${column} = ${tokens('new')[index]}`);
  return `
    create virtual table ${table}_search using fts5 (${columns},
      tokenize = 'unicode61 remove_diacritics 0', prefix = '1', columnsize = 0);
    insert into ${table}_search (rowid, ${columns}) select id, ${tokens(table).join(', ')} from ${table};
    create trigger ${table}_search_insert after insert on ${table} begin
      insert into ${table}_search (rowid, ${columns}) values (new.id, ${tokens('new').join(', ')});
    end;
    create trigger ${table}_search_update after update of ${watched} on ${table} begin
      update ${table}_search set ${changes.join(', ')} where rowid = new.id;
    end;
    create trigger ${table}_search_delete after delete on ${table} begin
      delete from ${table}_search where rowid = old.id;
    end;`;
}

const tagsOfWork = (work: string) =>
  `(select group_concat(name, ' ') from work_tags join tags on tags.id = tag_id where work_id = ${work})`;

const textsOfWork = {
  title: 'ROW.title',
  tags: tagsOfWork('ROW.id'),
  content: `ROW.intro || ' ' || coalesce((select group_concat(value ->> 'text', ' ')
    from json_each(ROW.blocks) where value ->> 'type' = 1), '')`,
};

const tables = `
  ${indexOf('works', textsOfWork, 'title, intro, blocks')}
  ${['insert', 'delete']
    .map((event) => {
      const row = event === 'insert' ? 'new' : 'old';
      return `create trigger work_tags_search_${event} after ${event} on work_tags begin
        update works_search set tags = search_tokens(${tagsOfWork(`${row}.work_id`)}) where rowid = ${row}.work_id;
      end;`;
    })
    .join('')}
  ${indexOf('users', { nickname: 'ROW.nickname', zenva_id: 'ROW.zenva_id', bio: 'ROW.bio' }, 'nickname, zenva_id, bio')}
  ${indexOf(
    'roles',
    { name: 'ROW.name', one_liner: 'ROW.one_liner', description: 'ROW.description' },
    'name, one_liner, description',
  )}
  ${indexOf('tags', { name: 'ROW.name' }, 'name')}
  create index users_by_followers on users (follower_count);
  create index tags_by_interactions on tags (interaction_count);`;

/** Has the triggers index everything again, by the present `searchTokens`. */
const anew = `
  update works set title = title;
  update users set bio = bio;
  update roles set name = name;
  update tags set name = name;`;

/** Works are found by their author's name, too. */
const authors = `
  drop trigger works_search_insert;
  drop trigger works_search_update;
  drop trigger works_search_delete;
  drop table works_search;
  ${indexOf(
    'works',
    { ...textsOfWork, author: `coalesce((select nickname from users where id = ROW.user_id), '')` },
    'title, intro, blocks',
  )}
  create trigger users_works_search after update of nickname on users when new.nickname is not old.nickname begin
    update works_search set author = search_tokens(new.nickname)
      where rowid in (select id from works where user_id = new.id);
  end;`;

/** The full-text indexes, one for each kind of thing that can be searched for. */
export const searchTables: readonly string[] = [tables, anew, authors];
