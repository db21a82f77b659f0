import { access } from "node:fs/promises";
import { isRecord, type JsonRecord } from "../../bridge/json.ts";
import { DEFAULT_SETTINGS } from "../../bridge/records/default-settings.ts";
import { type AppSettings, appSettingsSchema } from "../../bridge/records/settings.ts";
import type { JsonStore } from "../utils/json-store.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { keepBeforeRepair } from "../utils/set-aside.ts";
import { mergeSaved } from "./merge-saved.ts";
import type { SecretForms } from "./secrets/secret-cipher.ts";

export interface SettingsServices {
  secrets: SecretForms;
  trashItem(path: string): Promise<void>;
}

export const SETTINGS_DEFAULTS = { ...DEFAULT_SETTINGS };

type Section = keyof typeof DEFAULT_SETTINGS;
const SECTIONS = Object.keys(DEFAULT_SETTINGS) as Section[];

/** The record of the user's settings. Its proxy password is always in stored form, also for the pages. */
export class SettingsStore {
  readonly #file: JsonStore;
  readonly #services: SettingsServices;
  #hasMetBrokenFile = false;

  constructor(file: JsonStore, services: SettingsServices) {
    this.#file = file;
    this.#services = services;
  }

  /** The stored settings, completed by the defaults. A section that breaks the rules is replaced by the default one. */
  async get(): Promise<AppSettings> {
    const { settings, broken, failure } = readSettings(this.#file.read());
    if (failure !== undefined) {
      debugLog("settings-store", `Invalid settings, using defaults: ${failure}`);
      if (!this.#hasMetBrokenFile) {
        this.#hasMetBrokenFile = true;
        await this.#moveToTrash(failure);
      }
      return settings;
    }
    const sealed = this.#withSealedPassword(settings);
    if (broken.length > 0) {
      debugLog("settings-store", `设置里有 ${broken.length} 个字段损坏，已用默认值替换并写回：${broken.join(", ")}`);
    }
    if (broken.length > 0 || sealed !== settings) {
      // On a full disk the settings can still be read, and the next reading tries again.
      await this.save(sealed).catch((error) => debugLog("settings-store", messageOf(error)));
    }
    const { proxy } = sealed;
    const password = proxy.password && this.#services.secrets.leaveOutLost(proxy.password);
    return password === proxy.password ? sealed : { ...sealed, proxy: { ...proxy, password } };
  }

  /**
   * Writes the top-level keys of the settings; with `before`, the settings from which the caller made these, only what
   * he changed, at any depth.
   */
  async save(settings: AppSettings, before?: AppSettings): Promise<void> {
    await this.#file.change((content) => {
      const stored = readSettings(content);
      if (stored.failure !== undefined || stored.broken.length > 0) keepBeforeRepair(this.#file.path);
      if (stored.failure !== undefined) for (const key of Object.keys(content)) delete content[key];
      const saved = mergeSaved(appSettingsSchema, before, settings, stored.settings);
      Object.assign(content, this.#withSealedPassword(saved));
    });
  }

  /** Changes some of the settings where they are stored, so that nothing stored meanwhile is undone. */
  async change(edit: (settings: AppSettings) => void): Promise<void> {
    const { settings } = readSettings(this.#file.read());
    edit(settings);
    await this.save(settings);
  }

  /** Brings the proxy password into the vault's form. */
  async migrateSecrets(): Promise<void> {
    const { password } = readSettings(this.#file.read()).settings.proxy;
    const resealed = password && this.#services.secrets.reseal(password, "settings proxy password");
    if (resealed !== password) await this.change(({ proxy }) => Object.assign(proxy, { password: resealed }));
  }

  async clearSecrets(): Promise<void> {
    await this.change(({ proxy }) => {
      delete proxy.password;
    });
  }

  #withSealedPassword(settings: AppSettings): AppSettings {
    const { proxy } = settings;
    const password = proxy.password && this.#services.secrets.seal(proxy.password);
    return password === proxy.password ? settings : { ...settings, proxy: { ...proxy, password } };
  }

  async #moveToTrash(reason: string): Promise<void> {
    const { path } = this.#file;
    const isThere = await access(path).then(
      () => true,
      () => false,
    );
    if (!isThere) return;
    try {
      await this.#services.trashItem(path);
      debugLog("settings-store", `损坏的设置文件已移入回收站（原因：${reason}）`);
      // A new file of the defaults, or what a window has saved meanwhile.
      await this.#file.change(() => {});
    } catch (error) {
      debugLog("settings-store", `隔离损坏设置文件失败：${messageOf(error)}`);
    }
  }
}

interface StoredSettings {
  settings: AppSettings;
  /** Sections that broke the rules; the settings hold the default ones in their place. */
  broken: Section[];
  /** Why the settings as a whole cannot be used; they are the defaults then. */
  failure?: string;
}

function readSettings(content: JsonRecord): StoredSettings {
  const settings = mergeWithDefaults(DEFAULT_SETTINGS, content) as AppSettings;
  const broken = SECTIONS.filter((section) => !appSettingsSchema.shape[section].safeParse(settings[section]).success);
  for (const section of broken) Object.assign(settings, { [section]: structuredClone(DEFAULT_SETTINGS[section]) });
  const { error } = appSettingsSchema.safeParse(settings);
  if (!error) return { settings, broken };
  return {
    settings: structuredClone(DEFAULT_SETTINGS),
    broken: [],
    failure: error.issues[0]?.message ?? "invalid data",
  };
}

/** The stored value with whatever it lacks, at every depth. A stored list counts as a whole, even an empty one. */
function mergeWithDefaults(defaults: unknown, stored: unknown): unknown {
  if (!isRecord(defaults)) return stored === undefined ? structuredClone(defaults) : stored;
  if (!isRecord(stored)) return structuredClone(defaults);
  return Object.fromEntries(
    Object.keys({ ...defaults, ...stored }).map((key) => [key, mergeWithDefaults(defaults[key], stored[key])]),
  );
}
