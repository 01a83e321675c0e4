alter table invitations add column created_at integer not null default 0;
alter table invitations add column earned_by text;
create unique index invitations_once on invitations (owner_id, earned_by);
