/**
 * The shapes of secrets: issuers' token formats, and the contexts that announce a password.
 *
 * The text is hostile, so no pattern may read a long run again from each of many starts inside it. Where that could
 * happen, a second alternative without the group `secret` swallows the run after the first attempt has failed.
 */

import { anyOf, re } from '../rule-pattern'

export const MASK_KEY = '[已隐去密钥]'
export const MASK_CODE = '[已隐去]'

export interface FormatRule {
  /** Ends in the group `secret`, which gets masked. A match without that group only moves the search on. */
  pattern: RegExp
  mask: string
  /** Says that this occurrence is no secret after all. */
  keep?: (match: RegExpExecArray) => boolean
}

const ALNUM = /[A-Za-z0-9]/

const WORD_ENDS = /(?!\w)/
const HYPHENATED_ENDS = /(?![\w-])/
/** A dot goes on with the token only when more of it follows; otherwise it ends the sentence. */
const DOTTED_ENDS = /(?!\.?[\w-])/

const MODEL_PREFIX = anyOf('sk- xai- gsk_ pplx- r8_')
const CODE_HOST_PREFIX = anyOf('ghp_ github_pat_')
const CLOUD_PREFIX = anyOf('AKIA AIza')

const PAT_CHECKSUM = /\.[a-z0-9]{9}/
const PAT = re`glpat-(?:[\w-]{27,300}${PAT_CHECKSUM}|[\w-]{20})`
/** Read backwards from the end of its run: forwards, each prefix in the run would scan its next 300 characters. */
const PAT_ENDS_HERE = re`${PAT_CHECKSUM}?${DOTTED_ENDS}(?<=\b(?<secret>${PAT}))`

/** Header, claims and signature; the header's opening {" encodes to eyJ. */
const WEB_TOKEN_HEADER = /eyJ[\w-]*/
const WEB_TOKEN = re`${WEB_TOKEN_HEADER}\.[\w-]+\.[\w-]+${DOTTED_ENDS}`

const CODE_WORD = /验证码|verification\s*code|密码|password/i
const SIGNATURE_PARAM = anyOf('X-Amz-Signature X-Amz-Security-Token X-Goog-Signature Signature sig access_token')
const AUTH_HEADER = /\bAuthorization\s*:\s*(?:Basic|Bearer|Token|Digest)\s+/i
const USER_FLAG = /\s(?:-u|--user)\s+[^\s:]+:/
const PASSWORD_FLAG = /(?<!\S)--?(?:password|passwd|pass|pwd)/i
/** Neither the next flag, nor the lone "=" of "--password = …". */
const FLAG_VALUE = /(?:[^\s=:-]|[=:]-)\S*/

/** The user of a connection string, up to its password: ://admin: */
export const URL_USER = /:\/\/[^\s:/@]*:/
export const URL_PASSWORD_CHAR = /[^\s/@]/

const SECRET_WORD = anyOf(
  'secret token credentials credential auth bearer cookie session',
  'passphrase password passwrd passwd pwd',
  /(?:api|access)[_-]?key/i,
)
/** The word that makes a key's value a secret. The name may go on after "_" or "-": token_v2, but not tokenizer. */
export const KEY_WORD = re`${SECRET_WORD}(?!${ALNUM})`

/** Between a key and its value: = or ": " with quotes, as in "password": "… */
export const ASSIGNMENT = /["']?\s*[:=]\s*["']?/

/** A whole name in which `part` stands. It is searched once, from the name's start. */
export function nameHolding(part: RegExp): RegExp {
  return re`(?<![\w-])(?=[\w-]*?${part})(?<name>[\w-]+)`
}

/** No words or some, each followed by one underscore: MY_DB_. */
const LEADING_WORDS = re`\b(?!_)(?:\w(?<!__))*?(?<!${ALNUM})`

/** DB_PASSWORD, x-api-key, token_v2. */
const SECRET_NAME = nameHolding(re`${LEADING_WORDS}${KEY_WORD}`)

const BARE_SESSION = /^-*session$/i
const UUID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i

/** Every rule but that for private keys, which have to pair their boundaries: see private-keys.ts. */
export const FORMAT_RULES: readonly FormatRule[] = [
  // Keys of model providers, a code host's personal tokens, cloud keys.
  token(re`${anyOf(MODEL_PREFIX, CODE_HOST_PREFIX, CLOUD_PREFIX)}${atLeast(10, /[\w-]/)}`),
  // That code host's OAuth, user, server and refresh tokens.
  token(re`gh[ousr]_${ALNUM}{36}${WORD_ENDS}`),
  // A temporary cloud access key.
  token(re`ASIA[A-Z0-9]{16}${WORD_ENDS}`),
  // A chat workspace's bot tokens, its user and session tokens, and its old workspace tokens.
  token(re`xoxb-(?:(?:\d{10,13}-){2}${atLeast(24, ALNUM)}|\d{8,14}-${ALNUM}{18,26})${HYPHENATED_ENDS}`),
  token(re`xox[ps]-(?:\d{10,13}-){3}${ALNUM}{28,34}${HYPHENATED_ENDS}`),
  token(re`xox[ar]-(?:\d-)?${ALNUM}{8,48}${HYPHENATED_ENDS}`),
  // A second code host's personal tokens, in the long form and the short.
  key(re`\bglpat-[\w-]*(?:${PAT_ENDS_HERE}|)`),
  // A package registry's and a model hub's tokens.
  token(re`(?:npm_${ALNUM}{36}|hf_${ALNUM}{34})${WORD_ENDS}`),
  // A payment provider's keys and its webhook secret.
  token(re`(?:${anyOf('sk_live_ rk_live_ sk_test_')}${atLeast(24, ALNUM)}|whsec_${atLeast(32, ALNUM)})${WORD_ENDS}`),
  // A JSON web token.
  key(re`\b(?:(?<secret>${WEB_TOKEN})|${WEB_TOKEN_HEADER})`),
  // 验证码是 123456
  { pattern: re`${CODE_WORD}\D{0,8}(?<secret>\d{4,8})${WORD_ENDS}`, mask: MASK_CODE },
  // …?sig=SECRET&page=2
  key(re`[?&]${SIGNATURE_PARAM}=(?<secret>[^&\s#"']+)`),
  // Authorization: Bearer SECRET
  key(re`${AUTH_HEADER}(?<secret>[^\s"']+)`),
  // curl -s -u user:SECRET
  key(re`\bcurl\b(?:[^\n]*?${USER_FLAG}(?<secret>\S+)|[^\n]*)`),
  // API_KEY=SECRET, "password": "SECRET"
  { ...key(re`${SECRET_NAME}${ASSIGNMENT}(?<secret>${atLeast(12, /[^\s"'&]/)})`), keep: isSessionNumber },
  // db://user:SECRET@host
  key(re`${URL_USER}(?<secret>${URL_PASSWORD_CHAR}+)(?=@)`),
  // --password SECRET
  key(re`${PASSWORD_FLAG}[=:\s]+(?<secret>${FLAG_VALUE})`),
]

/** Written as {n,}, a run of many megabytes would overflow the pattern engine's stack. */
function atLeast(count: number, char: RegExp): RegExp {
  return new RegExp(`${char.source}{${count}}${char.source}*`)
}

function key(pattern: RegExp): FormatRule {
  return { pattern, mask: MASK_KEY }
}

/** A token that begins a word and is masked whole. */
function token(shape: RegExp): FormatRule {
  return key(re`\b(?<secret>${shape})`)
}

/** session=<UUID> names a session and opens nothing; session_token=<UUID> does. */
function isSessionNumber({ groups }: RegExpExecArray): boolean {
  return BARE_SESSION.test(groups?.name ?? '') && UUID.test(groups?.secret ?? '')
}
