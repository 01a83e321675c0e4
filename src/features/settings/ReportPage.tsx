/*
 * Lets the user pick one reason, add details and pictures, and send them as a report. The reason,
 * text and pictures are drafts stored under a key made from the target, so they outlast the page.
 * Sending checks the target, uploads the pictures, posts the report with their addresses and only
 * then drops the drafts. A failure at any of these steps leaves the drafts for another try.
 */
import { MdCheckCircle, MdRadioButtonUnchecked } from 'react-icons/md';
import { usePersistedText } from '../../account/persistedText.ts';
import { reportPage } from '../../community/pageLinks.ts';
import { TrackingService } from '../../core/analytics.ts';
import { Problem } from '../../core/problem.ts';
import { BaseRepository, dataOf, parseDone } from '../../data/repository.ts';
import { UploadService } from '../../data/upload.ts';
import { ImageGridPicker } from '../../media/ImageGridPicker.tsx';
import { usePersistedForm } from '../../media/persistedForm.ts';
import { AppButton } from '../../ui/AppButton.tsx';
import { showOverlayNotice } from '../../ui/notices.tsx';
import { MenuList } from '../../ui/MenuList.tsx';
import { AppPageFrame } from '../../ui/PageFrame.tsx';
import { usePage } from '../../ui/PageStackView.tsx';
import { submit } from '../../ui/submit.ts';
import { unfocus } from '../../ui/theme.ts';
import styles from './form.module.css';
import { DetailsField, uploadPictures } from './formParts.tsx';

const reasonGroups = [
  { title: '创作者权益', reasons: ['抄袭搬运/洗稿融稿', 'AI内容未添加标识'] },
  { title: '内容违规', reasons: ['诈骗引诱', '色情低俗', '血腥暴力', '政治敏感'] },
  { title: '社区违规', reasons: ['引战辱骂', '垃圾广告', '刷屏炸tag', '其他'] },
];

const maxImages = 3;
const maxTextLength = 100;

/**
 * A type that isn't listed here gives undefined, which send turns into a Problem before any
 * picture is uploaded.
 */
const targetTypeCodes: Readonly<Record<string, number>> = { work: 1, comment: 2, user: 3 };

interface Report {
  readonly targetId: number;
  readonly targetType: number;
  readonly reason: string;
  readonly images?: readonly string[];
}

class ReportCalls extends BaseRepository {
  submitReport(report: Report) {
    return this.post('/api/v1/community/reports', parseDone, report);
  }
}

const repository = new ReportCalls();

interface ReportPageProps {
  readonly targetId: string;
  readonly targetType: string;
}

/** Reports a work, a comment or a user to the moderators. */
export function ReportPage({ targetId, targetType }: ReportPageProps) {
  const page = usePage();
  // One draft for each target: work 5 is stored under 'report.work.5', so it can't show up in a
  // report about work 6 or user 5.
  const form = `report.${targetType}.${targetId}`;
  // All three reason groups share this one value, so choosing a reason in one group clears the
  // choice in the others. An empty string means that none is chosen, which keeps the submit button
  // disabled. It is stored apart from the form and needs its own forget call.
  const [reason, setReason, forgetReason] = usePersistedText(`${form}.reason`);
  const { text, setText, images, setImages, forget } = usePersistedForm(form);
  const isComment = targetType === 'comment';

  const send = async () => {
    unfocus();
    const problem = images.length > 0 ? '图片上传或举报提交失败，请稍后重试' : '网络异常，提交失败';
    const isSent = await submit({ waiting: '提交中...', problem }, async () => {
      // Accepts 1 to 16 digits without a leading zero: '5' becomes 5, while '', '0', '05' and 'a5'
      // give undefined and end in the Problem below.
      const id = /^[1-9]\d{0,15}$/.test(targetId) ? Number(targetId) : undefined;
      const type = targetTypeCodes[targetType];
      if (id === undefined) throw new Problem('举报目标无效，无法提交');
      if (type === undefined) throw new Problem('举报目标类型不受支持');
      const details = text.trim();
      // The pictures go first because the report carries their addresses. If one upload throws, no
      // report is posted.
      const urls = await uploadPictures(images, UploadService.uploadReportImage);
      // Details are appended to the reason: '其他' with ' abc ' is sent as '其他: abc', and blank
      // details send '其他' alone. The images key is left out when there are none.
      const report = {
        targetId: id,
        targetType: type,
        reason: details === '' ? reason : `${reason}: ${details}`,
        ...(urls.length > 0 && { images: urls }),
      };
      dataOf(await repository.submitReport(report), '提交失败，请稍后重试');
      // Tracked last, so an attempt that throws earlier isn't counted.
      TrackingService.track('user_report', { target_id: id, target_type: type });
      return true;
    });
    if (!isSent) return;
    // The drafts go as soon as the report is sent, even if the page was closed meanwhile. The
    // notice and the closing below are only for a page that is still open.
    forget();
    forgetReason();
    if (!page.isOpen) return;
    // A reported comment disappears, which is confirmation enough.
    if (!isComment) showOverlayNotice('提交成功');
    reportPage.close(page, true);
  };
  return (
    <AppPageFrame
      title="举报投诉"
      bottom={
        <AppButton enabled={reason !== ''} onTap={send}>
          提交
        </AppButton>
      }
    >
      <MenuList>
        {reasonGroups.map(({ title, reasons }) => (
          <section key={title} className={styles.card} role="radiogroup" aria-label={title}>
            <h2>{title}</h2>
            {reasons.map((label) => (
              <button
                key={label}
                className={styles.reason}
                role="radio"
                aria-label={`举报原因：${label}`}
                aria-checked={label === reason}
                onClick={() => setReason(label)}
              >
                {label}
                {label === reason ? <MdCheckCircle /> : <MdRadioButtonUnchecked />}
              </button>
            ))}
          </section>
        ))}
        <DetailsField
          title="内容反馈"
          hint="请详细描述举报内容，便于审核处理"
          rows={4}
          maxLength={maxTextLength}
          text={text}
          onChange={setText}
        />
        {!isComment && (
          <section className={`${styles.card} ${styles.pictures}`}>
            <ImageGridPicker images={images} maxCount={maxImages} onChange={setImages} />
          </section>
        )}
      </MenuList>
    </AppPageFrame>
  );
}
