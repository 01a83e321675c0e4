create table if not exists proofs (
  user_id integer not null,
  purpose text not null,
  token text not null,
  ends_at integer not null,
  primary key (user_id, purpose)
);
