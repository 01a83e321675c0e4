import { Container, StateError, type AsyncValue, type Build, type Provider, type Ref } from './container.ts';

/*
 * The app's state; `container.ts` is the implementation. A provider names a value and says how to build it. The
 * container builds it on first use, and keeps it as long as the app runs, or until nobody watches it any more. The
 * latter is the default for members of a family.
 *
 *   export const counterProvider = controllerProvider('counterProvider', () => new CounterController());
 *   class CounterController extends Controller<number> {
 *     override build() { return 0; }
 *     increment() { this.state += 1; }
 *   }
 *
 *   container.controller(counterProvider).increment();
 *   container.listen(counterProvider, (next, previous) => …);
 */

type Options = { readonly lifetime?: 'app' | 'watched' };

/** Owns a state that only it can change. Screens read the state and call the controller's methods. */
export abstract class Controller<T> {
  #build: Build | undefined;

  /** Returns the initial state. Each build gets a new controller, so fields start afresh. */
  abstract build(): T;

  protected get ref(): Ref {
    return this.#build!;
  }

  get state(): T {
    return this.#build!.node.value as T;
  }

  protected set state(next: T) {
    this.#build!.set(next);
  }

  /** Called by the container, before `build`. */
  attach(build: Build): void {
    this.#build = build;
  }
}

/** A controller that loads its initial state. */
export abstract class AsyncController<T> extends Controller<AsyncValue<T>> {
  #renewal: Promise<boolean> | undefined;

  protected abstract load(): Promise<T>;

  /** Whether this error means that the value no longer exists. */
  protected isGone(_error: unknown): boolean {
    return false;
  }

  override build(): AsyncValue<T> {
    const { ref } = this;
    const last = ref.previous as AsyncValue<T> | undefined;
    // Deferred, so that `load` can already read the state.
    void Promise.resolve()
      .then(() =>
        ref.isCurrent ? this.load() : Promise.reject(new StateError('Dropped before it was loaded')),
      )
      .then(
        (value) => ref.isCurrent && this.setValue(value),
        (error: unknown) => {
          if (!ref.isCurrent) return;
          this.state = { value: this.state.value, error, isLoading: false };
          (ref as Build).fail(error);
        },
      );
    return { value: last?.value, error: undefined, isLoading: true };
  }

  /** Reloads while the last value stays visible, also after a failure. Resolves to whether it is up to date now. */
  renew(): Promise<boolean> {
    this.#renewal ??= this.#reload().finally(() => (this.#renewal = undefined));
    return this.#renewal;
  }

  async #reload(): Promise<boolean> {
    const { ref } = this;
    try {
      const value = await this.load();
      if (ref.isCurrent) this.setValue(value);
      return true;
    } catch (error) {
      const isGone = this.isGone(error);
      const value = isGone ? undefined : this.state.value;
      if (ref.isCurrent && value === undefined) this.state = { value, error, isLoading: false };
      return isGone;
    }
  }

  protected setValue(value: T): void {
    this.state = { value, error: undefined, isLoading: false };
  }
}

export function controllerProvider<T, C extends Controller<T>>(
  name: string,
  make: () => C & Controller<T>,
  options: Options = {},
): Provider<T, C> {
  return {
    name,
    lifetime: options.lifetime,
    create(ref) {
      const controller = make();
      controller.attach(ref as Build);
      return { value: controller.build(), controller };
    },
  };
}

/** A derived value, or a shared object. */
export function valueProvider<T>(
  name: string,
  make: (ref: Ref) => T,
  options: Options = {},
): Provider<T, undefined> {
  return {
    name,
    lifetime: options.lifetime,
    create: (ref) => ({ value: make(ref), controller: undefined }),
  };
}

/** A value that is loaded once, and again after `invalidate`. */
export function asyncProvider<T>(
  name: string,
  load: (ref: Ref) => Promise<T>,
  options: Options = {},
): Provider<AsyncValue<T>, AsyncController<T>> {
  class Loader extends AsyncController<T> {
    protected override load(): Promise<T> {
      return load(this.ref);
    }
  }
  return controllerProvider(name, () => new Loader(), options);
}

/** One provider per key or combination of keys, such as a controller for each work. Unused ones are freed. */
export function family<Keys extends readonly (string | number)[], P extends Provider<unknown>>(
  make: (...keys: Keys) => P,
): (...keys: Keys) => P {
  const members = new Map<string, WeakRef<P>>();
  const unused = new FinalizationRegistry<string>((key) => {
    if (!members.get(key)?.deref()) members.delete(key);
  });
  const member = (...keys: Keys): P => {
    const key = JSON.stringify(keys);
    const known = members.get(key)?.deref();
    if (known) return known;
    const provider = make(...keys);
    provider.family = member;
    provider.lifetime ??= 'watched';
    members.set(key, new WeakRef(provider));
    unused.register(provider, key);
    return provider;
  };
  return member;
}

export const container = new Container();
