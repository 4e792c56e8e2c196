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
 * table. Somebody's own document may have neither, and only list them.
 */
export function parseProductFeatures(text: string): ProductFeature[] {
  const lines = text.split('\n')
  for (const read of [featuresInBlocks, featuresInTable, featuresInList]) {
    const features = withIds(read(lines))
    if (features.length) return features
  }
  return []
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

const HEADING = /^(#+)\s+(.*\S)/
/** "- Login", "2. Login", "- [x] Login". Indented points only say more of the one above them. */
const POINT = /^(?:[-*+]|\d+[.)])\s+(?:\[[ xX]\]\s+)?(.*\S)/
/** "**Login** — by email", "Login: by email" */
const NAME_AND_DESCRIPTION = /^(?:\*\*(.+?):?\*\*:?|(.+?)(?=\s[—–-]\s|:\s|$))(?:\s*[—–:-]\s+)?(.*)$/
/** Headings of what isn't in scope. */
const NOT_IN_SCOPE = /^(?:backlog|shipped|later|out of scope)\b/i

/** The points below the heading "Features". A document with no other heading than its title is a list as a whole. */
function featuresInList(lines: readonly string[]): FoundFeature[] {
  const headings = lines.flatMap((line, at) => {
    const [, marks = '', title = ''] = HEADING.exec(line) ?? []
    return marks ? { at, level: marks.length, title } : []
  })
  const start = headings.find(({ title }) => /^features$/i.test(title)) ?? null
  if (!start && headings.length > 1) return []

  const end = headings.find(
    ({ at, level, title }) => start && at > start.at && (level <= start.level || NOT_IN_SCOPE.test(title)),
  )
  return lines.slice(start ? start.at + 1 : 0, end?.at).flatMap(line => {
    const point = POINT.exec(line)?.[1]
    const [, bold, plainName, description] = (point && NAME_AND_DESCRIPTION.exec(point)) || []
    const name = bold ?? plainName
    if (!name) return []
    return { name, description: oneLine(description ?? '', LONGEST_DESCRIPTION) || null, priority: null }
  })
}

const featuresInTable = (lines: readonly string[]): FoundFeature[] =>
  lines.flatMap(line => {
    const cells = SCOPE_ROW.exec(line)?.[1]?.split(/(?<!\\)\|/) ?? []
    const [name = '', priority] = cells.map(cell => cell.trim())
    return name ? [{ name, description: null, priority: priority || null }] : []
  })
