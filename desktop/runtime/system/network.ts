// The host's way to the network: through the proxy that the user has set for the system, or past it.
import { execFile } from 'node:child_process';
import { setGlobalProxyFromEnv } from 'node:http';
import { promisify } from 'node:util';
import type { Agent } from 'undici';
import { isBypassed, LOOPBACK } from './proxy-exceptions.ts';
import { windowsProgram } from './windows-program.ts';

/** Proxy scripts are not read: "auto" goes by the system's settings too. */
export type ProxyMode = 'auto' | 'direct' | 'system';

export interface Network {
  fetch: typeof fetch;
  setProxyMode(mode: ProxyMode): Promise<void>;
  /** "DIRECT", or the proxy for the address: "PROXY host:port". */
  resolveProxy(url: string): Promise<string>;
}

/** Proxies as "host:port", and the hosts that are reached without one. */
export interface ProxySettings {
  http?: string;
  https?: string;
  bypass: readonly string[];
}

export function createNetwork(readSettings: () => Promise<ProxySettings> = systemProxy): Network {
  let mode: ProxyMode = 'direct';
  let restore = () => {};
  let exceptions: readonly string[] = [];
  let direct: Agent | undefined;
  return Object.freeze({
    /** Node goes by names alone: what else is an exception is told here. */
    async fetch(input, init) {
      const { hostname } = new URL(input instanceof Request ? input.url : input);
      if (exceptions.length === 0 || !isBypassed(hostname, exceptions)) return fetch(input, init);
      // It takes longer to load than most of the application.
      direct ??= new (await import('undici')).Agent();
      return fetch(input, { ...init, dispatcher: direct } as RequestInit);
    },
    async setProxyMode(next) {
      mode = next;
      const { http, https, bypass } = next === 'direct' ? { bypass: [] } : await readSettings();
      exceptions = bypass;
      restore();
      restore = setGlobalProxyFromEnv({
        http_proxy: http && `http://${http}`,
        https_proxy: https && `http://${https}`,
        no_proxy: [...LOOPBACK, ...bypass].join(),
      });
    },
    async resolveProxy(url) {
      if (mode === 'direct') return 'DIRECT';
      const { protocol, hostname } = new URL(url);
      const { http, https, bypass } = await readSettings();
      const proxy = protocol === 'https:' ? https : http;
      return proxy && !isBypassed(hostname, bypass) ? `PROXY ${proxy}` : 'DIRECT';
    },
  } satisfies Network);
}

/** The environment's proxies, else those of the desktop. */
export async function systemProxy(env: NodeJS.ProcessEnv = process.env): Promise<ProxySettings> {
  const named = (name: string) => hostOf(env[name] || env[name.toUpperCase()]);
  const http = named('http_proxy') ?? named('all_proxy');
  const https = named('https_proxy') ?? named('all_proxy');
  const bypass = (env.no_proxy || env.NO_PROXY || '').split(',').filter(Boolean);
  if (http || https) return { http, https, bypass };
  try {
    return await (process.platform === 'win32' ? windowsProxy() : gnomeProxy());
  } catch {
    return { bypass: [] };
  }
}

async function windowsProxy(): Promise<ProxySettings> {
  const key = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings';
  const text = await printed(windowsProgram('reg'), ['query', key]);
  const value = (name: string) =>
    new RegExp(`^\\s*${name}\\s+REG_\\w+\\s+(.*?)\\s*$`, 'm').exec(text)?.[1] ?? '';
  if (Number(value('ProxyEnable')) !== 1) return { bypass: [] };
  const server = value('ProxyServer');
  const of = (scheme: string) =>
    server.includes('=') ? new RegExp(`(?:^|;)${scheme}=([^;]+)`).exec(server)?.[1] : server;
  const bypass = value('ProxyOverride').split(';').filter(Boolean);
  return { http: hostOf(of('http')), https: hostOf(of('https')), bypass };
}

async function gnomeProxy(): Promise<ProxySettings> {
  const text = await printed('gsettings', ['list-recursively', 'org.gnome.system.proxy']);
  const value = (schema: string, key: string) =>
    new RegExp(`^org\\.gnome\\.system\\.proxy${schema} ${key} (.*)$`, 'm').exec(text)?.[1] ?? '';
  if (value('', 'mode') !== "'manual'") return { bypass: [] };
  const of = (scheme: string) => {
    const host = value(`\\.${scheme}`, 'host').replaceAll("'", '');
    return host ? `${host}:${value(`\\.${scheme}`, 'port')}` : undefined;
  };
  const bypass = [...value('', 'ignore-hosts').matchAll(/'([^']+)'/g)].map((match) => match[1] as string);
  return { http: of('http'), https: of('https'), bypass };
}

async function printed(program: string, args: string[]): Promise<string> {
  return (await promisify(execFile)(program, args, { timeout: 2000, windowsHide: true })).stdout;
}

/** Nothing for what is no proxy that we can speak to: one that can't be read must not keep the application from starting. */
function hostOf(address: string | undefined): string | undefined {
  const url = address ? URL.parse(address.includes('://') ? address : `http://${address}`) : null;
  if (!url || !/^https?:$/.test(url.protocol)) return undefined;
  return `${url.hostname}:${url.port || (url.protocol === 'https:' ? 443 : 80)}`;
}
