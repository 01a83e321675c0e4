import * as v from 'valibot';
import { requireLogin } from '../../account/guards.ts';
import { usePersistedText } from '../../account/persistedText.ts';
import { DeviceInfoService } from '../../core/device.ts';
import { device } from '../../core/host/device.ts';
import { asyncProvider, container } from '../../core/state.ts';
import { BaseRepository, dataOf, parseDone, type Parser } from '../../data/repository.ts';
import { listOf, text as textField } from '../../data/schema.ts';
import { UploadService } from '../../data/upload.ts';
import { ImageGridPicker } from '../../media/ImageGridPicker.tsx';
import { usePersistedForm } from '../../media/persistedForm.ts';
import { AppButton } from '../../ui/AppButton.tsx';
import { useValue } from '../../ui/hooks.ts';
import { showOverlayNotice, showOverlayToast } from '../../ui/notices.tsx';
import { MenuList } from '../../ui/MenuList.tsx';
import { AppPageFrame } from '../../ui/PageFrame.tsx';
import { LoadingView, NetworkErrorView } from '../../ui/PagedList.tsx';
import { usePage } from '../../ui/PageStackView.tsx';
import { submit } from '../../ui/submit.ts';
import { unfocus } from '../../ui/theme.ts';
import styles from './form.module.css';
import { DetailsField, uploadPictures } from './formParts.tsx';

const configSchema = v.object({
  categories: listOf(v.object({ code: textField, name: textField })),
  multiSelect: v.nullish(v.boolean(), true),
  /** 0 means no limit. */
  maxSelectCount: v.nullish(v.number(), 0),
  contentMaxLength: v.nullish(v.number(), 200),
  imageMaxCount: v.nullish(v.number(), 3),
});

type FeedbackConfig = Readonly<v.InferOutput<typeof configSchema>>;

const parseConfig: Parser<FeedbackConfig> = (data) => v.parse(configSchema, data);

interface Suggestion {
  readonly categoryCodes: readonly string[];
  readonly content: string;
  readonly images: readonly string[];
}

class FeedbackCalls extends BaseRepository {
  fetchCategories() {
    return this.get('/api/v1/community/feedback/categories', parseConfig);
  }

  async submitFeedback(suggestion: Suggestion) {
    const [{ version }, traceId] = await Promise.all([
      device.call('getPackageInfo'),
      DeviceInfoService.deviceId(),
    ]);
    return this.post('/api/v1/community/feedback/submit', parseDone, {
      ...suggestion,
      platform: 'android',
      appVersion: version,
      pagePath: '',
      sourceModule: 'mine_feedback',
      traceId,
      clientTime: new Date().toISOString(),
    });
  }
}

const repository = new FeedbackCalls();

const configProvider = asyncProvider(
  'feedbackConfigProvider',
  async (): Promise<FeedbackConfig | string> => {
    const result = await repository.fetchCategories();
    return result.success ? result.data : result.message || '反馈配置加载失败，请稍后重试';
  },
  { lifetime: 'watched' },
);

export function FeedbackPage() {
  const { value: config, isLoading } = useValue(configProvider);
  if (config !== undefined && typeof config !== 'string') return <FeedbackForm config={config} />;
  return (
    <AppPageFrame title="意见反馈">
      {isLoading ? (
        <LoadingView />
      ) : (
        <NetworkErrorView
          message={config ?? '反馈配置加载失败，请稍后重试'}
          onRetry={() => container.invalidate(configProvider)}
        />
      )}
    </AppPageFrame>
  );
}

function FeedbackForm({ config }: { readonly config: FeedbackConfig }) {
  const page = usePage();
  const [chosen, setChosen, forgetChosen] = usePersistedText('feedback.categories');
  const codes = config.categories.map(({ code }) => code).filter((code) => chosen.split(',').includes(code));
  const setCodes = (next: readonly string[]) => setChosen(next.join(','));
  const { text: content, setText, images, setImages, forget } = usePersistedForm('feedback');

  const toggle = (code: string) => {
    const { multiSelect, maxSelectCount } = config;
    const others = multiSelect ? codes : [];
    if (codes.includes(code)) setCodes(codes.filter((other) => other !== code));
    else if (maxSelectCount > 0 && others.length >= maxSelectCount) {
      showOverlayToast(`最多可选择 ${maxSelectCount} 个分类`);
    } else setCodes([...others, code]);
  };
  const send = async () => {
    unfocus();
    if (!(await requireLogin()) || !page.isOpen) return;
    const problem = images.length > 0 ? '图片上传或反馈提交失败，请稍后重试' : '提交失败，请稍后重试';
    const isSent = await submit({ waiting: '提交中...', problem }, async () => {
      const urls = await uploadPictures(images, UploadService.uploadFeedbackImage);
      const suggestion = { categoryCodes: codes, content, images: urls };
      dataOf(await repository.submitFeedback(suggestion), '提交失败，请稍后重试');
      return true;
    });
    if (!isSent) return;
    forget();
    forgetChosen();
    if (!page.isOpen) return;
    showOverlayNotice('提交成功，感谢你宝贵的建议~');
    page.close();
  };
  return (
    <AppPageFrame
      title="意见反馈"
      bottom={
        <AppButton height={48} enabled={content.trim() !== ''} onTap={send}>
          提交
        </AppButton>
      }
    >
      <MenuList>
        {config.categories.length > 0 && (
          <section className={`${styles.card} ${styles.chips}`} aria-label="反馈分类">
            {config.categories.map(({ code, name }) => (
              <button
                key={code}
                aria-label={`反馈分类：${name}`}
                aria-pressed={codes.includes(code)}
                onClick={() => toggle(code)}
              >
                {name}
              </button>
            ))}
          </section>
        )}
        <DetailsField
          title="具体建议"
          hint="填写具体原因，帮助Zenvo更好改进(o*ω*) ノ"
          rows={6}
          maxLength={config.contentMaxLength}
          text={content}
          onChange={setText}
        />
        <section className={`${styles.card} ${styles.pictures}`}>
          <ImageGridPicker images={images} maxCount={config.imageMaxCount} onChange={setImages} />
        </section>
      </MenuList>
    </AppPageFrame>
  );
}
