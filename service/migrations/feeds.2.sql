create index closed_works_of_author on works (user_id, fresh) where is_open = 0;
