/*
 * Checks the validator by the paths of the faults it reports, and the redaction by what is left
 * and what is shared with the input. Most cases spread a change over one small valid record, so a
 * changed `image` replaces the whole branch.
 */
import { describe, expect, it } from 'vitest'
import { redactSensitiveFields, validateCaptureArtifactV1 } from './capture-artifact'

const image = { sha256: 'a'.repeat(64), format: 'png', width: 2, height: 1 }
const valid = { schemaVersion: 1, image }

describe('validateCaptureArtifactV1', () => {
  // The paths stand in the order in which the validator runs its checks. For the last mask h comes
  // before w: all four numbers are tested for being finite first, and only then the sides for
  // being negative.
  it.each<[object, string[]]>([
    [
      { later: 1, image: { ...image, dpi: 2 }, source: { app: 'x' }, annotations: [{ type: 'new' }], projectId: null },
      [],
    ],
    [{ privacyMasks: [{ x: -1, y: 0.5, w: 0, h: 0 }], ocr: { text: '' }, userPrompt: '', taskId: 't' }, []],
    [{ schemaVersion: 2, image: [] }, ['schemaVersion', 'image']],
    [
      { image: { sha256: 'A'.repeat(64), format: 'gif', width: 0 } },
      ['image.sha256', 'image.format', 'image.width', 'image.height'],
    ],
    [
      { image: { ...image, width: '2', sizeBytes: 1.5, dataB64: null } },
      ['image.width', 'image.sizeBytes', 'image.dataB64'],
    ],
    [{ source: null, annotations: {}, privacyMasks: null, ocr: 'x' }, ['source', 'annotations', 'privacyMasks', 'ocr']],
    [
      { source: { windowTitle: 1, processName: null }, ocr: {} },
      ['source.windowTitle', 'source.processName', 'ocr.text'],
    ],
    [{ annotations: [null, { type: '' }] }, ['annotations[0]', 'annotations[1].type']],
    [
      { privacyMasks: [7, { x: 0, y: 0, w: -1, h: -Infinity }] },
      ['privacyMasks[0]', 'privacyMasks[1].h', 'privacyMasks[1].w'],
    ],
    [
      { userPrompt: null, projectId: 1, taskId: 1, conversationId: {} },
      ['userPrompt', 'projectId', 'taskId', 'conversationId'],
    ],
  ])('finds in %j the faults %j', (change, paths) => {
    const { ok, errors } = validateCaptureArtifactV1({ ...valid, ...change })
    // Only the part before the first ': ' is compared, so the messages can be reworded freely.
    expect(errors.map((error) => error.split(': ')[0])).toEqual(paths)
    expect(ok).toBe(paths.length === 0)
  })

  // A string of 24 characters is quoted whole; one of 25 loses its last to an ellipsis.
  it.each([
    [null, 'null'],
    [[], '数组'],
    [7, '7'],
    ['x'.repeat(24), `字符串 "${'x'.repeat(24)}"`],
    ['x'.repeat(25), `字符串 "${'x'.repeat(24)}…"`],
  ])('describes %j, which is no record', (artifact, description) => {
    expect(validateCaptureArtifactV1(artifact)).toEqual({
      ok: false,
      errors: [`artifact: 必须是对象(收到 ${description})`],
    })
  })

  it('tells a missing version from a wrong one', () => {
    expect(validateCaptureArtifactV1({ image }).errors).toEqual(['schemaVersion: 缺失(v1 必填,值必须是整数 1)'])
    expect(validateCaptureArtifactV1({ image, schemaVersion: '1' }).errors[0]).toContain('期望 1,收到 字符串 "1"(')
  })
})

describe('redactSensitiveFields', () => {
  it('removes window title, program and recognised text, and leaves its input alone', () => {
    const artifact = { ...valid, source: { windowTitle: 'Bank', processName: 'b', app: 'x' }, ocr: { text: 'PIN' } }
    const before = structuredClone(artifact)
    // 'ocr' names a whole branch, so its key goes too, while `source` loses two keys and keeps
    // app.
    expect(redactSensitiveFields(artifact)).toStrictEqual({ ...valid, source: { app: 'x' } })
    expect(artifact).toEqual(before)
  })

  it('copies only the top when a path leads nowhere', () => {
    const artifact = { ...valid, userPrompt: 'look' }
    // Each path breaks off differently: at a string, at a missing key, at a number, and at a
    // missing branch.
    const redacted = redactSensitiveFields(artifact, ['userPrompt.length', 'image.none', 'image.width.x', 'source.app'])
    expect(redacted).toEqual(artifact)
    expect(redacted).not.toBe(artifact)
    // Tests identity, which the equality above cannot show: the untouched image is the same
    // object.
    expect(redacted).toSatisfy((copy) => copy.image === image)
  })

  it('passes what is no record', () => {
    expect(redactSensitiveFields(null)).toBeNull()
  })
})
