/*
 * Edits the avatar, nickname, public number and bio of the signed-in user. Each value is a stored
 * draft that starts from the account's texts. Comparing drafts with the account decides whether
 * the save button works and whether leaving asks first. Saving requires a bound phone, sends just
 * the changed values after checking them, and drops the drafts once the service has accepted them.
 * Abandoning the changes drops them too.
 */
import { useId, useState } from 'react';
import { MdAddAPhoto } from 'react-icons/md';
import { usePersistedText } from '../../account/persistedText.ts';
import { requirePhoneBinding } from '../../account/phone/requirePhoneBinding.ts';
import { saveProfile } from '../../account/saveProfile.ts';
import { authControllerProvider } from '../../account/session/authController.ts';
import { avatarPage } from '../../community/pageLinks.ts';
import { emptyUser, type UserEntity } from '../../data/user.ts';
import { usePersistedForm } from '../../media/persistedForm.ts';
import { AppButton } from '../../ui/AppButton.tsx';
import { AvatarImage } from '../../ui/Avatar.tsx';
import { showConfirmDialog } from '../../ui/dialogs.tsx';
import { useSelected } from '../../ui/hooks.ts';
import { showOverlayToast } from '../../ui/notices.tsx';
import { BackButton } from '../../ui/PageFrame.tsx';
import { useLeaveGuard, usePage } from '../../ui/PageStackView.tsx';
import { submit } from '../../ui/submit.ts';
import { adaptiveValue, unfocus, closeKeyboardOnClick, useLayout } from '../../ui/theme.ts';
import styles from './UserInfoPage.module.css';

/**
 * Limits both the nickname and the public number. The fields enforce it while typing, so problemOf
 * checks just the minimum lengths.
 */
const maxNameLength = 15;
const minZenvaIdLength = 6;
const maxBioLength = 100;
const maxBioLines = 5;

/**
 * \w stands for ASCII letters, digits and underscore. Spaces inside the name are refused.
 */
const isValidNickname = (text: string) => /^[\u4e00-\u9fa5\w-]+$/.test(text);
/**
 * The lookahead demands a letter somewhere: 'a12345' passes and '123456' doesn't. An account id
 * shown in place of a number would therefore fail, which is why save doesn't submit it.
 */
const isValidZenvaId = (text: string) => /^(?=.*[a-z])\w+$/i.test(text);

interface ProfileTexts {
  readonly nickname: string;
  readonly zenvaId: string;
  readonly bio: string;
}

/** Until the user chooses a public number, the account's id takes its place. */
const textsOf = ({ nickname, bio, zenvaId, id }: UserEntity): ProfileTexts => ({
  nickname,
  bio,
  zenvaId: zenvaId || (id > 0 ? String(id) : ''),
});

/** Says why the texts can't be saved. */
function problemOf({ nickname, zenvaId }: Partial<ProfileTexts>): string | undefined {
  // Undefined means that the value isn't being changed, so it isn't checked. An old value that
  // breaks a rule can't block saving another one.
  if (nickname !== undefined) {
    if (nickname.length < 2) return '昵称字符输入数不足';
    if (!isValidNickname(nickname)) return '昵称包含无效字符';
  }
  if (zenvaId !== undefined) {
    if (zenvaId.length < minZenvaIdLength) return 'Zenvo号字符输入数不足';
    if (!isValidZenvaId(zenvaId)) return 'Zenvo号包含无效字符';
  }
  return undefined;
}

export function UserInfoPage() {
  const page = usePage();
  const layout = useLayout();
  const user = useSelected(authControllerProvider, ({ value }) => value?.user) ?? emptyUser;
  // Fixed at the first render, while user follows the account. Keeping both shows what was changed
  // here even if the account changes while the page is open.
  const [initial] = useState(() => textsOf(user));
  const fields = {
    nickname: usePersistedText('profile.nickname', initial.nickname),
    zenvaId: usePersistedText('profile.zenvaId', initial.zenvaId),
    bio: usePersistedText('profile.bio', initial.bio),
  };
  // Just the pictures of this form are used, and changeAvatar puts a single one in. Storing it
  // lets an unsaved picture outlast the page like the texts.
  const avatar = usePersistedForm('profile.avatar');
  /** A new picture that isn't saved yet. */
  const avatarPath = avatar.images.at(-1);

  const nickname = fields.nickname[0].trim();
  const bio = fields.bio[0].trim();
  const zenvaId = fields.zenvaId[0].trim();
  /** A text that the service has already isn't a change: only its answer was lost. */
  const isChanged = (name: keyof ProfileTexts) =>
    ![initial, textsOf(user)].some((texts) => texts[name].trim() === fields[name][0].trim());
  // Enables the save button and makes the leave guard ask. Example: the bio was 'a', the draft is
  // 'b' and a save got through without its answer arriving. Once the account's bio reads 'b' as
  // well, the draft matches it and nothing counts as changed.
  const hasChanges =
    avatarPath !== undefined || isChanged('nickname') || isChanged('bio') || isChanged('zenvaId');

  const forget = () => {
    avatar.forget();
    // The third item of each persisted text is the function that drops its draft.
    for (const [, , forgetText] of Object.values(fields)) forgetText();
  };
  // Runs when the back button calls page.leave(), and its result says whether the page may go.
  useLeaveGuard(async () => {
    if (!hasChanges) {
      // Drafts may still be stored, such as a text that differs only in outer spaces, and would
      // otherwise come back next time.
      forget();
      return true;
    }
    const leaves = await showConfirmDialog({
      title: '放弃修改？',
      content: '当前资料尚未保存，退出后本次修改将不会保留。',
      confirmText: '放弃修改',
      cancelText: '继续编辑',
      cancelButtonType: 'light',
    });
    if (leaves) forget();
    // A dismissed dialog counts as staying, and the drafts are kept.
    return leaves === true;
  });

  const changeAvatar = async () => {
    const picked = await avatarPage.open({ 'avatar-url': avatarPath ?? user.avatar });
    // Undefined means that no picture was chosen, so an earlier unsaved one stays.
    if (picked !== undefined) avatar.setImages([picked]);
  };
  const save = async () => {
    unfocus();
    // Binding a phone can take a while, so the page may have been closed in the meantime. Nothing
    // is sent then.
    if (!(await requirePhoneBinding()) || !page.isOpen) return;
    // The number can be set once. An account with id 1234567 and no number shows '1234567', which
    // equals textsOf(user) and isn't sent; changing it to 'qing_shi' is. An emptied number isn't
    // sent either, whereas an emptied bio is.
    const isNewId = !user.isZenvaIdModified && zenvaId !== '' && zenvaId !== textsOf(user).zenvaId;
    // Send only what was changed here. The rest may have been changed on another device.
    const changes = {
      ...(bio !== initial.bio.trim() && { bio }),
      ...(nickname !== '' && nickname !== initial.nickname.trim() && { nickname }),
      ...(isNewId && { zenvaId }),
    };
    const problem = problemOf(changes);
    if (problem !== undefined) {
      showOverlayToast(problem);
      return;
    }
    const isSaved = await submit({ waiting: '保存中...', problem: '网络异常，请重试' }, () =>
      saveProfile({ ...changes, avatarPath }, '保存失败，请重试'),
    );
    // An accepted save drops the drafts even if the page is closed by now. A failed one keeps them
    // in the fields to be corrected.
    if (isSaved) forget();
    if (!isSaved || !page.isOpen) return;
    showOverlayToast('保存成功');
    page.close();
  };

  return (
    <div
      className={styles.page}
      data-landscape={layout.isLandscape || undefined}
      onClick={closeKeyboardOnClick}
    >
      <header className={styles.bar}>
        <BackButton onTap={() => page.leave()} />
        <h1>编辑资料</h1>
      </header>
      <main className={styles.content}>
        <button className={styles.avatar} aria-label="修改头像" onClick={() => void changeAvatar()}>
          <AvatarImage
            url={avatarPath ?? user.avatar}
            size={adaptiveValue(layout, 120, 150)}
            ringWidth={2}
            ringColor="#ffffff"
            shadow="0 6px 20px #72b3ff4d"
          />
          <MdAddAPhoto />
        </button>
        <div className={styles.fields}>
          <LabeledTextField
            label="昵称"
            hint="请输入昵称"
            rule="请设置2-15个字符，仅支持中英文、数字、下划线、减号"
            maxLength={maxNameLength}
            field={fields.nickname}
          />
          <LabeledTextField
            label="Zenvo号"
            rule={
              user.isZenvaIdModified
                ? 'Zenvo号已设置，仅可修改一次，不可再次变更'
                : '仅可修改一次，6-15个字符包含字母（必须）、数字、下划线'
            }
            maxLength={maxNameLength}
            isReadOnly={user.isZenvaIdModified}
            field={fields.zenvaId}
          />
          <LabeledTextField
            label="简介"
            hint="介绍一下自己吧~"
            maxLength={maxBioLength}
            maxLines={maxBioLines}
            field={fields.bio}
          />
          <div className={styles.save}>
            <AppButton height={adaptiveValue(layout, 44, 50)} enabled={hasChanges} onTap={save}>
              保存
            </AppButton>
          </div>
        </div>
      </main>
    </div>
  );
}

interface LabeledTextFieldProps {
  readonly label: string;
  readonly hint?: string;
  /** The allowed texts, explained while the user types. */
  readonly rule?: string;
  readonly maxLength: number;
  /** Makes it a field with several lines. */
  readonly maxLines?: number;
  readonly isReadOnly?: boolean;
  /**
   * The text, its setter and the function that forgets it. The field uses the first two and leaves
   * forgetting to the page.
   */
  readonly field: ReturnType<typeof usePersistedText>;
}

function LabeledTextField({
  label,
  hint,
  rule,
  maxLength,
  maxLines,
  isReadOnly = false,
  field: [text, onChange],
}: LabeledTextFieldProps) {
  // Ties the rule to the field through aria-describedby, so that screen readers announce it.
  const ruleId = useId();
  const Field = maxLines === undefined ? 'input' : 'textarea';
  const change = (next: string) => {
    // Counts line breaks typed or pasted: 5 of them make 6 parts, which is more than 5 lines. The
    // change is then dropped as a whole, and the controlled field keeps its earlier text.
    const isTooLong = maxLines !== undefined && next.split('\n').length > maxLines;
    if (isTooLong) showOverlayToast('已超出最大行数限制');
    else onChange(next);
  };
  return (
    <label className={styles.field}>
      <span>{label}</span>
      <span className={styles.box}>
        <Field
          {...(maxLines !== undefined && { rows: 3 })}
          aria-label={label}
          aria-describedby={rule && ruleId}
          placeholder={hint}
          maxLength={maxLength}
          readOnly={isReadOnly}
          value={text}
          onChange={({ target }) => change(target.value)}
        />
        <small data-empty={text === '' || undefined}>
          {text.length}/{maxLength}
        </small>
      </span>
      {rule !== undefined && (
        <span id={ruleId} className={styles.rule}>
          {rule}
        </span>
      )}
    </label>
  );
}
