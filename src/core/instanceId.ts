import { AppLogger } from './log.ts';
import { secureStorage } from './storage.ts';

const instanceIdKey = 'zenva_client_instance_id_v1';

export function isUuid(text: string): boolean {
  return (
    text === '00000000-0000-0000-0000-000000000000' ||
    text === 'ffffffff-ffff-ffff-ffff-ffffffffffff' ||
    /^[\da-f]{8}-[\da-f]{4}-[0-8][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i.test(text)
  );
}

/** The random id of this installation, sent with every request as the device id. */
export const ClientInstanceIdService = {
  /** Concurrent calls share one load. A call after a failure retries. */
  getId(): Promise<string> {
    loadingId ??= loadOrCreateId().catch((error: unknown) => {
      loadingId = undefined;
      AppLogger.error('[ClientInstanceIdService][_loadOrCreate] 客户端实例标识初始化失败', error);
      throw error;
    });
    return loadingId;
  },

  async resetForFreshInstall(): Promise<void> {
    await loadingId?.catch(() => undefined);
    await secureStorage.write({ [instanceIdKey]: undefined });
    loadingId = undefined;
    AppLogger.info('[ClientInstanceIdService][resetForFreshInstall] 已重置首次安装的客户端实例标识');
  },
};

let loadingId: Promise<string> | undefined;

async function loadOrCreateId(): Promise<string> {
  // All tabs must use the same id, and another one may be creating it right now.
  return (await readId()) ?? navigator.locks.request('zenvo.instanceId', createId);
}

async function readId(): Promise<string | undefined> {
  // An entry that can't be decrypted is replaced, like an invalid one.
  const stored = await secureStorage.read(instanceIdKey).catch(() => 'unreadable');
  if (stored && isUuid(stored)) return stored;
  if (stored) {
    AppLogger.warning('[ClientInstanceIdService][_loadOrCreate] 本地客户端实例标识格式无效，将重新生成');
  }
  return undefined;
}

async function createId(): Promise<string> {
  const first = await readId();
  if (first) return first;
  const id = crypto.randomUUID();
  await secureStorage.write({ [instanceIdKey]: id });
  if ((await secureStorage.read(instanceIdKey)) !== id) throw new Error('客户端实例标识写入后校验失败');
  AppLogger.info('[ClientInstanceIdService][_loadOrCreate] 已生成并持久化客户端实例标识');
  return id;
}
