import * as v from 'valibot';
import { device } from '../../../core/host/device.ts';
import { folders, isPlainName, joinPath, writeFile } from '../../../core/files.ts';
import { segments } from '../../../core/links.ts';
import { AppLogger } from '../../../core/log.ts';
import { sendRequest } from '../../../data/http.ts';
import { flag, text } from '../../../data/schema.ts';
import { transfer } from '../../../data/transfer.ts';

const versionSchema = v.pipe(
  v.object({
    hasUpdate: flag,
    forceUpdate: flag,
    latestVersion: text,
    updateContent: text,
    downloadUrl: text,
  }),
  v.transform(({ hasUpdate, forceUpdate, updateContent, ...rest }) => ({
    hasNewVersion: hasUpdate,
    isForceUpdate: forceUpdate,
    releaseNotes: updateContent,
    ...rest,
  })),
);

export type AppVersionInfo = Readonly<v.InferOutput<typeof versionSchema>>;

/** The service decides whether there is an update, and whether it is forced. */
class Updates {
  #download: AbortController | undefined;

  /** Throws if the check fails. */
  async checkForUpdate(): Promise<AppVersionInfo> {
    try {
      const { version, buildNumber } = await device.call('getPackageInfo');
      const currentVersion = version.trim();
      if (currentVersion === '') throw new Error('应用版本号为空，请检查客户端构建配置');
      AppLogger.info(
        `[AppUpdateService][checkForUpdate] 开始检测版本，平台=ANDROID，当前版本=${currentVersion}，构建号=${buildNumber}`,
      );
      const reply = await sendRequest({
        method: 'GET',
        path: '/api/v1/community/app-version/check',
        query: { platform: 'ANDROID', currentVersion },
      });
      const info = v.parse(versionSchema, reply);
      AppLogger.info(
        `[AppUpdateService][checkForUpdate] 版本检测完成，是否有更新=${info.hasNewVersion}，是否强更=${info.isForceUpdate}，最新版本=${info.latestVersion}`,
      );
      return info;
    } catch (error) {
      AppLogger.error('[AppUpdateService][checkForUpdate] 版本检测失败', error);
      throw error;
    }
  }

  /** Resolves to the path of the package; undefined if the download failed. */
  async downloadApk(
    url: string,
    onProgress: (received: number, total: number) => void,
  ): Promise<string | undefined> {
    const download = new AbortController();
    this.#download = download;
    const path = joinPath(folders.temporary, packageName(url));
    AppLogger.info(`[AppUpdateService][downloadApk] 开始下载安装包，保存路径=${path}`);
    try {
      const { signal } = download;
      const reply = await transfer({
        method: 'GET',
        url,
        responseType: 'blob',
        signal,
        onReceive: onProgress,
      });
      await writeFile(path, reply.body as Blob);
      signal.throwIfAborted();
      AppLogger.info(`[AppUpdateService][downloadApk] 安装包下载完成，保存路径=${path}`);
      return path;
    } catch (error) {
      AppLogger.error('[AppUpdateService][downloadApk] 安装包下载失败', error);
      return undefined;
    } finally {
      // A newer download may have begun since this one was cancelled.
      if (this.#download === download) this.#download = undefined;
    }
  }

  /** Resolves to whether the system's installer has opened. */
  async installApk(path: string): Promise<boolean> {
    try {
      const isOpen = await device.call('openFile', path);
      if (isOpen) AppLogger.info(`[AppUpdateService][installApk] 已唤起系统安装界面，文件=${path}`);
      else AppLogger.warning(`[AppUpdateService][installApk] 系统无法打开安装包文件，文件=${path}`);
      return isOpen;
    } catch (error) {
      AppLogger.error('[AppUpdateService][installApk] 唤起安装界面异常', error);
      return false;
    }
  }

  cancelDownload(): void {
    if (!this.#download) return;
    AppLogger.info('[AppUpdateService][cancelDownload] 取消安装包下载');
    this.#download.abort();
    this.#download = undefined;
  }
}

export const AppUpdateService = new Updates();

/** The last part of the address, if it is a valid file name. */
export function packageName(url: string): string {
  const name = segments(URL.parse(url)?.pathname ?? '').at(-1) ?? '';
  return isPlainName(name) ? name : 'zenva_update.apk';
}
