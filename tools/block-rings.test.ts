/*
 * Reads which blocks under `src` import which others, and fails when the imports lead from a block
 * back to itself. File names are folded into blocks first, so the graph has one node for a door
 * and its rooms together. A depth-first walk then looks for rings. The test finally adds an import
 * that closes one, to show that the walk would notice.
 */
import { readdirSync } from 'node:fs'
import { expect, test } from 'vitest'
import { importsOf, SRC } from './imports'

/** The root's files are one block, and nobody imports them. */
const IN_A_BLOCK = /^(app|ui|net|util|viewcore|wire)\/.*(?<!\.test)\.ts$/

type Graph = Map<string, Set<string>>

/** A door and its rooms: `app/thread.ts` and `app/thread/draw.ts` are "app/thread". */
const blockOf = (path: string) => path.replace(/\.ts$/, '').split('/').slice(0, 2).join('/')

function importsBetweenBlocks(): Graph {
  const graph: Graph = new Map()
  const files = readdirSync(SRC, { recursive: true, encoding: 'utf8' }).map((file) => file.replaceAll('\\', '/'))
  for (const file of files.filter((name) => IN_A_BLOCK.test(name))) {
    const standsOn = graph.get(blockOf(file)) ?? new Set()
    for (const path of importsOf(file)) standsOn.add(blockOf(path))
    // Rooms of one block may import each other; left in, that would count as a ring of one.
    standsOn.delete(blockOf(file))
    graph.set(blockOf(file), standsOn)
  }
  return graph
}

function ringsIn(graph: Graph): string[] {
  const rings: string[] = []
  const seen = new Set<string>()
  function walk(block: string, path: string[]): void {
    // This has to come before the check of `seen`: a block on the path has been seen already, so
    // the other order would report nothing. With the path a, b, c and c importing b, it writes "b
    // → c → b". Every graph with a ring yields at least one, though not each ring is listed.
    if (path.includes(block)) rings.push([...path.slice(path.indexOf(block)), block].join(' → '))
    if (seen.has(block)) return
    seen.add(block)
    for (const next of graph.get(block) ?? []) walk(next, [...path, block])
  }
  for (const block of graph.keys()) walk(block, [])
  return rings
}

test('blocks stand on each other: what two of them share belongs below both', () => {
  const graph = importsBetweenBlocks()
  expect(ringsIn(graph)).toEqual([])

  graph.get('app/thread')?.add('app/text-send')
  expect(ringsIn(graph)).not.toEqual([])
})
