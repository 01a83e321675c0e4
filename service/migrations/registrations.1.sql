create table if not exists registrations (
  token text primary key,
  device_id text not null,
  kind text not null,
  key text not null,
  name text not null,
  mobile text,
  invitation text not null default '',
  ends_at integer not null,
  user_id integer
);

create table if not exists invitations (
  code text primary key,
  owner_id integer not null,
  ends_at integer not null,
  used_by integer,
  used_at integer
);
