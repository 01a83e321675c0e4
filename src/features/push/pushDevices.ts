import * as v from 'valibot';
import { device } from '../../core/host/device.ts';
import { asJsonMap } from '../../core/json.ts';
import { AppLogger } from '../../core/log.ts';
import { ClientInstanceIdService, SpUtil } from '../../core/storage.ts';
import { BaseRepository, type ApiResult } from '../../data/repository.ts';
import { requiredInteger } from '../../data/schema.ts';
import { currentPushEnvironment } from './pushEnvironment.ts';

const registeredSchema = v.object({ deviceId: requiredInteger, enabled: v.nullish(v.boolean(), true) });

/** This installation, as the service sends messages to it. */
type RegisteredDevice = Readonly<v.InferOutput<typeof registeredSchema>>;

export const isUsable = (result: ApiResult<RegisteredDevice>): boolean =>
  result.success && result.data.enabled && result.data.deviceId > 0;

/** Whether the system shows messages here, and the id by which the SDK reaches the device. */
interface Capability {
  readonly permissionStatus: 'unknown' | 'authorized' | 'denied';
  readonly providerDeviceId: string;
}

class PushDeviceCalls extends BaseRepository {
  async register(appDeviceId: string, capability: Capability) {
    const { version } = await device.call('getPackageInfo');
    return this.post('/api/v1/push/devices', (data) => v.parse(registeredSchema, data), {
      appDeviceId,
      provider: 'aliyun',
      clientPlatform: 'android',
      environment: currentPushEnvironment(),
      appVersion: version,
      osVersion: navigator.userAgent.slice(0, 200),
      lastActiveAt: new Date().toISOString(),
      ...capability,
    });
  }

  unregister(appDeviceId: string) {
    const parse = (data: unknown) => asJsonMap(data)?.success === true;
    return this.post('/api/v1/push/devices/unregister', parse, { appDeviceId });
  }
}

const repository = new PushDeviceCalls();

/** Makes this installation known to the service, for one account after the other. Nothing is told twice. */
class PushDeviceRegistrationCoordinator {
  #known: { readonly userId: number; readonly told: string; readonly device: RegisteredDevice } | undefined;
  #last: Promise<unknown> = Promise.resolve();

  /** Has the service know the device, whatever it can do. */
  ensureBaseRegistration(userId: number): Promise<ApiResult<RegisteredDevice>> {
    return this.#inTurn(async () => {
      if (this.#known?.userId === userId) return { success: true, data: this.#known.device };
      const id = await ClientInstanceIdService.getId();
      return this.#register(userId, id, readCapability(id));
    });
  }

  /** Tells the service how messages can reach the device now. */
  syncRemoteCapability(userId: number, capability: Capability): Promise<ApiResult<RegisteredDevice>> {
    return this.#inTurn(async () => {
      const isKnown = this.#known?.userId === userId && this.#known.told === JSON.stringify(capability);
      if (isKnown) return { success: true, data: this.#known!.device };
      const id = await ClientInstanceIdService.getId();
      const result = await this.#register(userId, id, capability);
      if (isUsable(result)) SpUtil.set(capabilityKey(id), JSON.stringify(capability));
      return result;
    });
  }

  /** The service doesn't know the device any more. */
  invalidateRegistration(): void {
    this.#known = undefined;
  }

  /** No more messages for whoever is about to leave. */
  unregisterCurrentDevice(): Promise<void> {
    return this.#inTurn(async () => {
      this.#known = undefined;
      const result = await repository.unregister(await ClientInstanceIdService.getId());
      if (result.success && result.data) return;
      const reason = result.success ? '服务端未确认注销' : result.message;
      AppLogger.warning(`[推送设备登记][unregisterCurrentDevice] 设备注销失败，继续退出登录: ${reason}`);
    });
  }

  async #register(userId: number, id: string, capability: Capability): Promise<ApiResult<RegisteredDevice>> {
    const result = await repository.register(id, capability);
    if (result.success && isUsable(result)) {
      this.#known = { userId, told: JSON.stringify(capability), device: result.data };
    }
    return result;
  }

  /** One after the other, whatever becomes of each. */
  #inTurn<T>(action: () => Promise<T>): Promise<T> {
    const done = this.#last.then(action, action);
    this.#last = done;
    return done;
  }
}

export const pushDeviceRegistration = new PushDeviceRegistrationCoordinator();

const capabilityKey = (appDeviceId: string) =>
  `push_remote_capability_v1:${currentPushEnvironment()}:${appDeviceId}`;

const capabilitySchema = v.object({
  permissionStatus: v.picklist(['unknown', 'authorized', 'denied']),
  providerDeviceId: v.optional(v.string(), ''),
});

/** What the service was last told, in an earlier run too. */
function readCapability(appDeviceId: string): Capability {
  const text = SpUtil.getString(capabilityKey(appDeviceId));
  try {
    if (text !== '') return v.parse(capabilitySchema, JSON.parse(text));
  } catch (error) {
    AppLogger.warning(`[远程推送能力缓存][readCapability] 忽略无效能力快照: ${String(error)}`);
  }
  return { permissionStatus: 'unknown', providerDeviceId: '' };
}
