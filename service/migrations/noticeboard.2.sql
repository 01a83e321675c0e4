create table read_guides (user_id integer primary key);
