create table attempts (
  kind text not null,
  about text not null,
  device_id text not null,
  address text not null,
  made_at integer not null
);
create index attempts_of_device on attempts (device_id, kind);
create index attempts_of_address on attempts (address, kind);
create index attempts_about on attempts (about, kind);
