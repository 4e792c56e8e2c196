// Reads the features document (product-document.ts writes it): later stages learn from it what is in scope. People may have
// edited it.

import { idOf, oneLine, uniqueId } from '../../common/text'
import type { ProductFeature } from './records'

type FoundFeature = Omit<ProductFeature, 'id'>

const LONGEST_DESCRIPTION = 300
/** "| 1 | Check-in | Must | … |" */
const SCOPE_ROW = /^\|\s*\d+\s*\|(.*)\|\s*$/

/**
 * The features in scope, in the order of the document. They are read from its section "Features", or else from its
 * table.
 */
export function parseProductFeatures(text: string): ProductFeature[] {
  const lines = text.split('\n')
  const features = withIds(featuresInBlocks(lines))
  return features.length ? features : withIds(featuresInTable(lines))
}

/** Gives each feature an id. Of several with the same name, only the first counts. */
function withIds(found: readonly FoundFeature[]): ProductFeature[] {
  const features = new Map<string, ProductFeature>()
  const takenIds = new Set<string>()
  for (const feature of found) {
    const name = plain(feature.name)
    if (!name || features.has(name)) continue
    const id = uniqueId(idOf(name), takenIds)
    takenIds.add(id)
    features.set(name, { ...feature, id, name })
  }
  return [...features.values()]
}

/**
 * What the document says of each feature in scope, by its name: description and acceptance criteria, but not how the
 * work is planned. The text is empty where the document has only a table.
 */
export function parseFeatureTexts(text: string): Map<string, string> {
  const texts = new Map(parseProductFeatures(text).map(({ name }) => [name, '']))
  // Backwards, so that the first of several with the same name counts.
  for (const { name, lines } of blocksOf(text.split('\n')).reverse()) {
    const content = lines
      .map(line => line.trim())
      .filter(line => line && !/^#|^-\s+\*\*(Priority|Effort|Depends on):/.test(line))
    texts.set(plain(name), content.join('\n'))
  }
  return texts
}

/** The name without the escapes of a table's cell. */
const plain = (name: string) => name.replaceAll('\\|', '|').trim()

/** A feature's heading, and the lines below it. */
interface Block {
  name: string
  lines: string[]
}

function blocksOf(lines: readonly string[]): Block[] {
  const start = lines.findIndex(line => /^##\s+Features\s*$/i.test(line))
  if (start < 0) return []
  const linesBelow = lines.slice(start + 1)
  const end = linesBelow.findIndex(line => /^##\s/.test(line))
  const section = end < 0 ? linesBelow : linesBelow.slice(0, end)

  const blocks: Block[] = []
  for (const line of section) {
    const name = /^####\s+(.*\S)/.exec(line)?.[1]
    if (name) blocks.push({ name, lines: [] })
    else blocks.at(-1)?.lines.push(line)
  }
  return blocks
}

const featuresInBlocks = (lines: readonly string[]): FoundFeature[] =>
  blocksOf(lines).map(block => {
    const feature: FoundFeature = { name: block.name, description: null, priority: null }
    for (const line of block.lines) {
      const priority = /^-\s+\*\*Priority:\*\*\s*([^—-]+)/.exec(line)?.[1]?.trim()
      if (priority) feature.priority = priority
      // Points of a list, also indented ones, and the headings of phases describe nothing.
      else if (!/^\s*([-#]|$)/.test(line)) feature.description ??= oneLine(line, LONGEST_DESCRIPTION)
    }
    return feature
  })

const featuresInTable = (lines: readonly string[]): FoundFeature[] =>
  lines.flatMap(line => {
    const cells = SCOPE_ROW.exec(line)?.[1]?.split(/(?<!\\)\|/) ?? []
    const [name = '', priority] = cells.map(cell => cell.trim())
    return name ? [{ name, description: null, priority: priority || null }] : []
  })
