create index sessions_by_end on sessions (refresh_ends);
