// Reads the features document back: later stages take from it what is in scope. People may have edited it.

import { idOf, oneLine, uniqueId } from '../../common/text'
import type { ProductFeature } from './records'

type Found = Omit<ProductFeature, 'id'>

const LONGEST_DESCRIPTION = 300
const SCOPE_ROW = /^\|\s*\d+\s*\|(.*)\|\s*$/

/** In the order of the document. Without a list of features, the rows of its table have to do. */
export function parseProductFeatures(text: string): ProductFeature[] {
  const lines = text.split('\n')
  const listed = withIds(fromBlocks(lines))
  return listed.length ? listed : withIds(fromTable(lines))
}

function withIds(found: readonly Found[]): ProductFeature[] {
  const features = new Map<string, ProductFeature>()
  const taken = new Set<string>()
  for (const feature of found) {
    const name = plain(feature.name)
    if (!name || features.has(name)) continue
    const id = uniqueId(idOf(name), taken)
    taken.add(id)
    features.set(name, { ...feature, id, name })
  }
  return [...features.values()]
}

/**
 * By name: all that the product does with each feature in scope, whatever its priority and its place in the plan. Without a list
 * of features, nothing is said of them.
 */
export function parseFeatureTexts(text: string): Map<string, string> {
  const texts = new Map(parseProductFeatures(text).map(({ name }) => [name, '']))
  for (const { name, lines } of blocksOf(text.split('\n')).reverse()) {
    const said = lines
      .map(line => line.trim())
      .filter(line => line && !/^#|^-\s+\*\*(Priority|Effort|Depends on):/.test(line))
    texts.set(plain(name), said.join('\n'))
  }
  return texts
}

const plain = (name: string) => name.replaceAll('\\|', '|').trim()

interface Block {
  name: string
  lines: string[]
}

function blocksOf(lines: readonly string[]): Block[] {
  const start = lines.findIndex(line => /^##\s+Features\s*$/i.test(line))
  if (start < 0) return []
  const rest = lines.slice(start + 1)
  const end = rest.findIndex(line => /^##\s/.test(line))
  const blocks: Block[] = []
  for (const line of rest.slice(0, end < 0 ? undefined : end)) {
    const name = /^####\s+(.*\S)/.exec(line)?.[1]
    if (name) blocks.push({ name, lines: [] })
    else blocks.at(-1)?.lines.push(line)
  }
  return blocks
}

const fromBlocks = (lines: readonly string[]): Found[] =>
  blocksOf(lines).map(block => {
    const feature: Found = { name: block.name, description: null, priority: null }
    for (const line of block.lines) {
      const priority = /^-\s+\*\*Priority:\*\*\s*([^—-]+)/.exec(line)?.[1]?.trim()
      if (priority) feature.priority = priority
      // Points of a list, also indented ones, and the headings of phases describe nothing.
      else if (!/^\s*([-#]|$)/.test(line)) feature.description ??= oneLine(line, LONGEST_DESCRIPTION)
    }
    return feature
  })

const fromTable = (lines: readonly string[]): Found[] =>
  lines.flatMap(line => {
    const [name = '', priority] =
      SCOPE_ROW.exec(line)?.[1]
        ?.split(/(?<!\\)\|/)
        .map(cell => cell.trim()) ?? []
    return name ? [{ name, description: null, priority: priority || null }] : []
  })
