create index users_by_zenva_id on users (zenva_id collate nocase);
