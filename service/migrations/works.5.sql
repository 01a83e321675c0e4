-- Tags count public works only.
drop trigger work_tags_insert_work_count;
drop trigger work_tags_delete_work_count;
drop trigger work_tags_insert_sums;
drop trigger work_tags_delete_sums;
drop trigger works_tell_tags;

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

create trigger works_tell_tags after update of published_at, visibility, audit_status, view_count, like_count,
  collect_count, comment_count on works
begin
  update work_tags set heat = new.heat, fresh = new.fresh where work_id = new.id;
  update tags
    set work_count = work_count + new.is_open - old.is_open,
      view_count = view_count + new.is_open * new.view_count - old.is_open * old.view_count,
      interaction_count = interaction_count
      + new.is_open * (new.like_count + new.collect_count + new.comment_count)
      - old.is_open * (old.like_count + old.collect_count + old.comment_count)
    where id in (select tag_id from work_tags where work_id = new.id);
end;

update tags
  set (work_count, view_count, interaction_count) = (select count(*), coalesce(sum(works.view_count), 0),
      coalesce(sum(like_count + collect_count + comment_count), 0)
      from work_tags join works on works.id = work_id where tag_id = tags.id and is_open = 1);
