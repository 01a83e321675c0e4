-- Lists show what many people like: a person counts once per work, tag and role, however often they comment or publish.
drop trigger works_tell_tags;
drop trigger work_tags_insert_counts;
drop trigger work_tags_delete_counts;
drop trigger comments_insert_counts;
drop trigger comments_deleted_counts;

-- Works. The number of comments moves to a new column, so that `heat` counts people.
alter table works rename column comment_count to commenter_count;
alter table works add column comment_count integer not null default 0;
alter table works add column interest integer as (is_open * (1 + like_count + collect_count + commenter_count));
create index comments_by_person on comments (work_id, user_id) where not is_deleted;
update works
  set comment_count = commenter_count,
    commenter_count = (select count(distinct user_id) from comments where work_id = works.id and not is_deleted)
  where commenter_count > 0;

create trigger comments_insert_counts after insert on comments begin
  update works
    set comment_count = comment_count + 1,
      commenter_count = commenter_count + not exists (select 1 from comments
        where work_id = new.work_id and user_id = new.user_id and not is_deleted and id <> new.id)
    where id = new.work_id;
  update comments set reply_count = reply_count + 1 where id = new.parent_id;
end;

create trigger comments_deleted_counts after update of is_deleted on comments begin
  update works
    set comment_count = comment_count - 1,
      commenter_count = commenter_count - not exists (select 1 from comments
        where work_id = new.work_id and user_id = new.user_id and not is_deleted)
    where id = new.work_id;
  update comments set reply_count = reply_count - 1 where id = new.parent_id;
end;

-- Tags
alter table work_tags add column author_id integer not null default 0;
alter table work_tags add column interest integer not null default 0;
update work_tags set heat = works.heat, author_id = works.user_id, interest = works.interest
  from works where works.id = work_id;
create index work_tags_by_interest on work_tags (tag_id, author_id, interest);

alter table tags add column author_count integer not null default 0;
alter table tags add column interest integer not null default 0;
update tags set author_count = found.authors, interest = found.interest
  from (select tag_id, count(*) as authors, sum(best) as interest
    from (select tag_id, max(interest) as best from work_tags where interest > 0 group by tag_id, author_id)
    group by tag_id) as found
  where id = found.tag_id;
drop index tags_by_use;
drop index tags_by_interactions;
create index tags_by_use on tags (is_trending, author_count);
create index tags_by_interest on tags (interest);

create trigger works_tell_tags after update of published_at, visibility, audit_status, view_count, like_count,
  collect_count, comment_count on works
begin
  update work_tags set heat = new.heat, fresh = new.fresh, interest = new.interest where work_id = new.id;
  update tags
    set work_count = work_count + new.is_open - old.is_open,
      view_count = view_count + new.is_open * new.view_count - old.is_open * old.view_count,
      interaction_count = interaction_count
      + new.is_open * (new.like_count + new.collect_count + new.comment_count)
      - old.is_open * (old.like_count + old.collect_count + old.comment_count)
    where id in (select tag_id from work_tags where work_id = new.id);
end;

create trigger work_tags_insert_counts after insert on work_tags begin
  update tags
    set work_count = work_count + 1, view_count = tags.view_count + works.view_count,
      interaction_count = interaction_count + (like_count + collect_count + comment_count)
    from works where tags.id = new.tag_id and works.id = new.work_id and is_open = 1;
end;

create trigger work_tags_delete_counts after delete on work_tags begin
  update tags
    set work_count = work_count - 1, view_count = tags.view_count - works.view_count,
      interaction_count = interaction_count - (like_count + collect_count + comment_count)
    from works where tags.id = old.tag_id and works.id = old.work_id and is_open = 1;
end;

create trigger work_tags_begin after insert on work_tags begin
  update work_tags set (author_id, interest) = (select user_id, interest from works where id = new.work_id)
    where work_id = new.work_id and tag_id = new.tag_id;
end;

create trigger work_tags_weigh after update of interest on work_tags when new.interest <> old.interest begin
  update tags
    set author_count = author_count + (max(new.interest, others.best) > 0) - (max(old.interest, others.best) > 0),
      interest = tags.interest + max(new.interest, others.best) - max(old.interest, others.best)
    from (select coalesce(max(interest), 0) as best from work_tags
      where tag_id = new.tag_id and author_id = new.author_id and work_id <> new.work_id) as others
    where id = new.tag_id;
end;

create trigger work_tags_end after delete on work_tags when old.interest > 0 begin
  update tags
    set author_count = author_count - (others.best = 0),
      interest = tags.interest + others.best - max(old.interest, others.best)
    from (select coalesce(max(interest), 0) as best from work_tags
      where tag_id = old.tag_id and author_id = old.author_id) as others
    where id = old.tag_id;
end;

-- Roles
alter table work_roles add column author_id integer not null default 0;
update work_roles set author_id = works.user_id from works where works.id = work_id;
create index work_roles_by_person on work_roles (role_id, author_id) where counts;

create view role_periods (work_role_id, role_id, author_id, period) as
  select id, role_id, author_id, strftime('%G-W%V', at / 1000, 'unixepoch', '+8 hours') from work_roles where counts
  union all
  select id, role_id, author_id, strftime('%Y-%m', at / 1000, 'unixepoch', '+8 hours') from work_roles where counts
  union all select id, role_id, author_id, 'total' from work_roles where counts;

alter table role_heat add column repeated integer not null default 0;
alter table role_heat add column weight integer as (heat - repeated);
update role_heat set repeated = 3 * (found.works - found.people)
  from (select role_id, period, count(*) as works, count(distinct author_id) as people
    from role_periods group by role_id, period) as found
  where role_heat.role_id = found.role_id and role_heat.period = found.period;
drop index role_ranks;
create index role_ranks on role_heat (period, weight);

drop trigger work_roles_begin;
create trigger work_roles_begin after insert on work_roles begin
  update work_roles set (author_id, counts) = (select user_id, is_open from works where id = new.work_id)
    where id = new.id;
end;

drop trigger work_roles_count;
create trigger work_roles_count after update of counts on work_roles when new.counts > old.counts begin
  update roles set creation_count = creation_count + 1 where id = new.role_id;
  insert into role_heat (period, role_id, heat, repeated)
    select period, new.role_id, 3, 3 * exists (select 1 from role_periods as others
        where role_id = new.role_id and author_id = new.author_id and others.period = own.period
          and work_role_id <> new.id)
    from role_periods as own where role_id = new.role_id and author_id = new.author_id and work_role_id = new.id
    on conflict do update set heat = heat + excluded.heat, repeated = repeated + excluded.repeated;
end;

drop trigger work_roles_hide;
create trigger work_roles_hide after update of counts on work_roles when new.counts < old.counts begin
  update roles set creation_count = creation_count - 1 where id = old.role_id;
  update role_heat
    set heat = heat - 3,
      repeated = repeated - 3 * exists (select 1 from role_periods as others
        where role_id = old.role_id and author_id = old.author_id and others.period = role_heat.period)
    where role_id = old.role_id
      and period in (select strftime('%G-W%V', old.at / 1000, 'unixepoch', '+8 hours') as period
        union all select strftime('%Y-%m', old.at / 1000, 'unixepoch', '+8 hours') as period
        union all select 'total' as period);
end;

drop trigger work_roles_end;
create trigger work_roles_end after delete on work_roles when old.counts begin
  update roles set creation_count = creation_count - 1 where id = old.role_id;
  update role_heat
    set heat = heat - 3,
      repeated = repeated - 3 * exists (select 1 from role_periods as others
        where role_id = old.role_id and author_id = old.author_id and others.period = role_heat.period)
    where role_id = old.role_id
      and period in (select strftime('%G-W%V', old.at / 1000, 'unixepoch', '+8 hours') as period
        union all select strftime('%Y-%m', old.at / 1000, 'unixepoch', '+8 hours') as period
        union all select 'total' as period);
end;
