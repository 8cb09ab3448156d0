import { createHmac, randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { sha256 } from '../../node/sha256.ts';
import { equalSecrets } from '../util/equal-secrets.ts';
import { parseCookies } from './cookies.ts';
import { PasswordChecks } from './password-checks.ts';

export const SESSION_COOKIE_NAME = 'brelk_session';
export const SESSION_TTL_SECONDS = 12 * 60 * 60;
export const SESSION_REFRESH_THRESHOLD_SECONDS = 6 * 60 * 60;
const COOKIE_ATTRIBUTES = '; Path=/; HttpOnly; SameSite=Lax';
/** Stays in a browser that has logged in once. It opens nothing. */
const KNOWN_BROWSER_COOKIE = 'brelk_known';
const KNOWN_BROWSER_SECONDS = 365 * 24 * 60 * 60;

export interface AuthVerdict {
  ok: boolean;
  via: 'disabled' | 'basic' | 'cookie' | 'none';
  /** Whether the password wasn't checked because too many wrong ones came before it. */
  isPutOff?: boolean;
  /** In seconds since the epoch. Set only for a cookie. */
  expiresAt?: number;
}

export interface Credentials {
  user: string;
  pass: string;
  /** Empty until the first token needs it. */
  cookieSecret: string;
}

/**
 * The login, by user and password or by the signed cookie that is set after their first use. The host keeps no list of
 * logins. A cookie proves itself, survives a restart, and becomes invalid as soon as the user, the password or the
 * secret changes.
 */
export class Authentication {
  isEnabled: boolean;
  private readonly credentials: Credentials;
  private readonly saveCookieSecret: (secret: string) => boolean;
  private readonly passwordChecks = new PasswordChecks();

  constructor(credentials: Credentials, isEnabled: boolean, saveCookieSecret: (secret: string) => boolean) {
    this.credentials = { ...credentials };
    this.isEnabled = isEnabled;
    this.saveCookieSecret = saveCookieSecret;
  }

  async checkAuth(req: IncomingMessage): Promise<AuthVerdict> {
    if (!this.isEnabled) return { ok: true, via: 'disabled' };
    const { valid, expiresAt } = this.verifySessionToken(sessionCookie(req));
    if (valid) return { ok: true, via: 'cookie', expiresAt };
    const header = req.headers.authorization;
    if (!header?.startsWith('Basic ')) return { ok: false, via: 'none' };
    const isKnown = equalSecrets(cookieOf(req, KNOWN_BROWSER_COOKIE), this.signature('known browser'));
    const isRight = await this.passwordChecks.check(req, isKnown, () => this.isPassword(header));
    return isRight ? { ok: true, via: 'basic' } : { ok: false, via: 'none', isPutOff: isRight === undefined };
  }

  private isPassword(header: string): boolean {
    const given = Buffer.from(header.slice('Basic '.length), 'base64').toString('utf8');
    const separator = given.indexOf(':');
    if (separator < 0) return false;
    const isUser = equalSecrets(given.slice(0, separator), this.credentials.user);
    return equalSecrets(given.slice(separator + 1), this.credentials.pass) && isUser;
  }

  issueSessionToken(expiresAt = nowInSeconds() + SESSION_TTL_SECONDS): string {
    return `v1.${expiresAt}.${this.signature(`v1.${expiresAt}`)}`;
  }

  verifySessionToken(token: string): { valid: boolean; expiresAt: number } {
    const [version, expiry, signature, ...rest] = token.split('.');
    const expiresAt = /^\d{1,15}$/.test(expiry ?? '') ? Number(expiry) : 0;
    const isValid =
      version === 'v1' &&
      signature !== undefined &&
      rest.length === 0 &&
      expiresAt > nowInSeconds() &&
      equalSecrets(signature, this.signature(`v1.${expiresAt}`));
    return isValid ? { valid: true, expiresAt } : { valid: false, expiresAt: 0 };
  }

  /** Sets a cookie after the first login, and renews one that has less than half of its lifetime left. */
  maybeSetSessionCookie(req: IncomingMessage, res: ServerResponse, verdict: AuthVerdict): void {
    if (!verdict.ok || verdict.via === 'disabled') return;
    const expiresAt = verdict.expiresAt ?? this.verifySessionToken(sessionCookie(req)).expiresAt;
    if (expiresAt - nowInSeconds() >= SESSION_REFRESH_THRESHOLD_SECONDS) return;
    const isSecure = isForwardedHttps(req);
    const known = `${KNOWN_BROWSER_COOKIE}=${this.signature('known browser')}${COOKIE_ATTRIBUTES}`;
    res.setHeader('Set-Cookie', [
      buildSessionCookie(this.issueSessionToken(), { isSecure }),
      `${known}; Max-Age=${KNOWN_BROWSER_SECONDS}${isSecure ? '; Secure' : ''}`,
    ]);
  }

  /** It becomes invalid together with the user and the password. */
  private signature(text: string): string {
    const { user, pass } = this.credentials;
    const fingerprint = sha256(`${user}\n${pass}`);
    return createHmac('sha256', this.cookieSecret()).update(`${text}.${fingerprint}`).digest('base64url');
  }

  private cookieSecret(): string {
    if (!this.credentials.cookieSecret) {
      this.credentials.cookieSecret = randomBytes(32).toString('hex');
      if (!this.saveCookieSecret(this.credentials.cookieSecret)) {
        console.warn(
          'brelk: could not persist brelk.cookieSecret to settings.json; session cookies will not survive a server restart (every restart will log all devices out). Set BRELK_COOKIE_SECRET to work around this.',
        );
      }
    }
    return this.credentials.cookieSecret;
  }
}

export function buildSessionCookie(token: string, form: { isSecure?: boolean; isCleared?: boolean } = {}): string {
  if (form.isCleared) return `${SESSION_COOKIE_NAME}=${COOKIE_ATTRIBUTES}; Max-Age=0`;
  return `${SESSION_COOKIE_NAME}=${token}${COOKIE_ATTRIBUTES}${form.isSecure ? '; Secure' : ''}`;
}

/** Nothing is logged here, because somebody who guesses passwords would fill the log. */
export function sendAuthRequired(req: IncomingMessage, res: ServerResponse, { isPutOff }: AuthVerdict): void {
  if (isPutOff) {
    res.writeHead(429, { 'Content-Type': 'application/json', 'Cache-Control': 'no-store', 'Retry-After': '20' });
    res.end(JSON.stringify({ error: 'Too many wrong passwords. Try again in a while' }));
    return;
  }
  if (sessionCookie(req)) res.setHeader('Set-Cookie', buildSessionCookie('', { isCleared: true }));
  res.writeHead(401, {
    'WWW-Authenticate': 'Basic realm="Brelk"',
    'Content-Type': 'application/json',
    'Cache-Control': 'no-store',
  });
  res.end(JSON.stringify({ error: 'Unauthorized' }));
}

export function isForwardedHttps(req: IncomingMessage): boolean {
  return (
    String(req.headers['x-forwarded-proto'] ?? '')
      .split(',', 1)[0]
      ?.trim() === 'https'
  );
}

function sessionCookie(req: IncomingMessage): string {
  return cookieOf(req, SESSION_COOKIE_NAME);
}

function cookieOf(req: IncomingMessage, name: string): string {
  return parseCookies(req.headers.cookie).get(name) ?? '';
}

function nowInSeconds(): number {
  return Math.floor(Date.now() / 1000);
}
