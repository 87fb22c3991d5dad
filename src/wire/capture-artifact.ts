/**
 * The record of one screenshot, version 1: its check, and the removal of what must not be uploaded unasked. New
 * optional fields keep the version, so readers ignore what they do not know, at every level.
 */

import { frozen } from './frozen'

/**
 * The validator returns a verdict and narrows nothing, so its caller has to assert this type.
 */
export interface CaptureArtifact {
  schemaVersion: typeof CAPTURE_ARTIFACT_SCHEMA_VERSION
  image: {
    sha256: string
    format: (typeof CAPTURE_IMAGE_FORMATS)[number]
    width: number
    height: number
    sizeBytes?: number
    dataB64?: string
  }
  source?: { windowTitle?: string; processName?: string }
  annotations?: { type: string }[]
  /** Rectangles to hide, in the picture's pixels. */
  privacyMasks?: { x: number; y: number; w: number; h: number }[]
  ocr?: { text: string }
  userPrompt?: string
  /** Placeholders: rely on no value of these three. */
  projectId?: string | null
  taskId?: string | null
  conversationId?: string | null
}

type Fields = Record<string, unknown>
/** Notes a fault at `path` unless `holds`. */
type Demand = (holds: boolean, path: string, message: string) => void

/**
 * Also gives `schemaVersion` its literal type. The messages in `checkVersion` spell out the 1, so
 * they must change along with it.
 */
export const CAPTURE_ARTIFACT_SCHEMA_VERSION = 1
/**
 * Feeds the `format` type, the check and its message, so the three cannot drift apart.
 */
export const CAPTURE_IMAGE_FORMATS = frozen(['png', 'jpeg'])
/** The privacy contract: these stay behind unless the user chooses to hand them over. */
export const CAPTURE_SENSITIVE_FIELDS = frozen(['source.windowTitle', 'source.processName', 'ocr'])

const QUOTED_MAX_CHARS = 24

/** Reports every fault, each as "path: message". */
export function validateCaptureArtifactV1(artifact: unknown): { ok: boolean; errors: string[] } {
  // The only early return: a value that is no record has no fields to check. From here on all
  // checks run, whatever the earlier ones found.
  if (!isRecord(artifact)) return { ok: false, errors: [`artifact: 必须是对象(收到 ${describe(artifact)})`] }
  const errors: string[] = []
  // The checks share `errors` through this closure, so the order of the calls below is the order
  // of the faults.
  const demand: Demand = (holds, path, message) => {
    if (!holds) errors.push(`${path}: ${message}`)
  }
  checkVersion(artifact.schemaVersion, demand)
  checkImage(artifact.image, demand)
  checkSource(artifact.source, demand)
  checkList(artifact.annotations, 'annotations', checkAnnotation, demand)
  checkList(artifact.privacyMasks, 'privacyMasks', checkMask, demand)
  checkOcr(artifact.ocr, demand)
  demand(isTextIfPresent(artifact.userPrompt), 'userPrompt', '若带则必须是字符串')
  for (const key of ['projectId', 'taskId', 'conversationId']) {
    // Null is allowed for these three alone; a null `userPrompt` is a fault.
    const holds = artifact[key] === null || isTextIfPresent(artifact[key])
    demand(holds, key, '若带则必须是字符串或 null(v1 占位字段·消费方不得依赖有值)')
  }
  return { ok: errors.length === 0, errors }
}

/** A copy without the dotted `fields`. Branches that lose nothing are shared with the input, which never changes. */
export function redactSensitiveFields(artifact: CaptureArtifact): CaptureArtifact
/**
 * With a free choice of `fields` even a required one may go, so the result is no longer typed as
 * an artifact.
 */
export function redactSensitiveFields(artifact: unknown, fields?: readonly string[]): unknown
export function redactSensitiveFields(
  artifact: unknown,
  fields: readonly string[] = CAPTURE_SENSITIVE_FIELDS,
): unknown {
  if (!isRecord(artifact)) return artifact
  // The spread makes the top level a new object even if no path matches. Each path works on what
  // the last one left, so a `source` with just windowTitle and processName ends as {}, not as a
  // missing key.
  return fields.reduce<unknown>((rest, path) => without(rest, String(path).split('.')), { ...artifact })
}

/**
 * Follows the path one name per call. For 'source.windowTitle' it enters `source`, drops
 * windowTitle from a copy there, and on the way back puts that copy into a new outer record.
 */
function without(value: unknown, [name, ...deeper]: string[]): unknown {
  // Arrays are not records, so no path reaches into `annotations` or `privacyMasks`.
  if (!isRecord(value) || name === undefined || !Object.hasOwn(value, name)) return value
  if (deeper.length === 0) {
    const { [name]: _removed, ...rest } = value
    return rest
  }
  const inner = without(value[name], deeper)
  // An unchanged inner value means that nothing was removed below, so this level is handed back
  // uncopied. `Object.is` also counts NaN as unchanged, which `===` would not.
  return Object.is(inner, value[name]) ? value : { ...value, [name]: inner }
}

function checkVersion(version: unknown, demand: Demand): void {
  const message =
    version === undefined
      ? '缺失(v1 必填,值必须是整数 1)'
      : `期望 1,收到 ${describe(version)}(≠1 = 破坏性升版或畸形,v1 校验器 fail-closed 拒读;加可选字段不该 bump 版本)`
  demand(version === CAPTURE_ARTIFACT_SCHEMA_VERSION, 'schemaVersion', message)
}

function checkImage(image: unknown, demand: Demand): void {
  demand(isRecord(image), 'image', '缺失或不是对象(v1 必填)')
  // `demand` only notes the fault, so this return is what keeps the lines below from reading
  // fields of a non-record.
  if (!isRecord(image)) return
  const { sha256, format, sizeBytes } = image
  // Without the m flag `$` matches only at the very end, so a digest followed by a line break
  // fails.
  const isDigest = typeof sha256 === 'string' && /^[0-9a-f]{64}$/.test(sha256)
  const isFormat = CAPTURE_IMAGE_FORMATS.some((known) => known === format)
  demand(isDigest, 'image.sha256', '必须是 64 位小写十六进制字符串')
  demand(isFormat, 'image.format', `必须是 ${CAPTURE_IMAGE_FORMATS.join('|')}(收到 ${describe(format)})`)
  // A missing side is undefined, which is no count, so it gets the same message as a wrong one.
  for (const side of ['width', 'height']) demand(isCount(image[side]), `image.${side}`, '必须是正整数(像素)')
  demand(sizeBytes === undefined || isCount(sizeBytes), 'image.sizeBytes', '若带则必须是正整数')
  demand(isTextIfPresent(image.dataB64), 'image.dataB64', '若带则必须是字符串(base64)')
}

function checkSource(source: unknown, demand: Demand): void {
  // Only undefined counts as absent; null is a fault.
  demand(source === undefined || isRecord(source), 'source', '若带则必须是对象')
  if (!isRecord(source)) return
  for (const key of ['windowTitle', 'processName']) {
    demand(isTextIfPresent(source[key]), `source.${key}`, '若带则必须是字符串(敏感字段·默认不上传)')
  }
}

function checkList(list: unknown, path: string, checkItem: typeof checkMask, demand: Demand): void {
  demand(list === undefined || Array.isArray(list), path, '若带则必须是数组')
  if (!Array.isArray(list)) return
  // `entries` also visits the holes of a sparse array, as undefined, so they are reported with
  // their index.
  for (const [index, item] of list.entries()) {
    demand(isRecord(item), `${path}[${index}]`, '必须是对象')
    if (isRecord(item)) checkItem(item, `${path}[${index}]`, demand)
  }
}

function checkAnnotation({ type }: Fields, path: string, demand: Demand): void {
  const isNamed = typeof type === 'string' && type !== ''
  demand(isNamed, `${path}.type`, '必须是非空字符串(具体工具集 P0b 定;未知 type 合法=可扩展)')
}

function checkMask(mask: Fields, path: string, demand: Demand): void {
  for (const key of ['x', 'y', 'w', 'h']) {
    // `Number.isFinite` converts nothing, so the string '5' fails. Negative x and y are allowed.
    demand(Number.isFinite(mask[key]), `${path}.${key}`, '必须是有限数字(image 像素坐标)')
  }
  for (const key of ['w', 'h']) {
    // A side that is not finite already has its fault from the loop above and passes here, so an h
    // of -Infinity is reported once.
    demand(!Number.isFinite(mask[key]) || Number(mask[key]) >= 0, `${path}.${key}`, '不得为负')
  }
}

function checkOcr(ocr: unknown, demand: Demand): void {
  demand(ocr === undefined || isRecord(ocr), 'ocr', '若带则必须是对象(敏感字段·默认不上传)')
  // An empty text is enough, but the key must be there: {} is a fault.
  if (isRecord(ocr)) demand(typeof ocr.text === 'string', 'ocr.text', '必须是字符串(ocr 对象若在场则 text 必填)')
}

/**
 * Puts a received value into a message. The quotes tell '1' from 1, and an object shows only as
 * its type name, so none of its content gets into the errors.
 */
function describe(value: unknown): string {
  if (Array.isArray(value)) return '数组'
  if (typeof value === 'string') {
    return `字符串 "${value.length > QUOTED_MAX_CHARS ? `${value.slice(0, QUOTED_MAX_CHARS)}…` : value}"`
  }
  return value === null || typeof value === 'number' || typeof value === 'boolean' ? String(value) : typeof value
}

function isRecord(value: unknown): value is Fields {
  // `typeof` gives 'object' for null and arrays too, so both need their own test.
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

function isTextIfPresent(value: unknown): boolean {
  return value === undefined || typeof value === 'string'
}

function isCount(value: unknown): boolean {
  // `Number.isInteger` rules out fractions, NaN and Infinity; the `typeof` test is there to let
  // the compiler accept the comparison.
  return typeof value === 'number' && Number.isInteger(value) && value > 0
}
