// Makes a direction's logos, and the files that later stages read. While an agent works, the screen is sent them many times a
// second, so they are made anew only when something in them has changed.

import { digestOf } from '../../common/documents'
import type { Deliverable, DesignTokens, IdentityBrief, LogoDirection } from './records'
import { renderLogos } from './render-logos'
import { renderStyleguide } from './styleguide'

/**
 * Remembers the last result for each first input, as long as the other inputs are the same objects, too. So all inputs have to be
 * replaced when something in them changes, and never changed themselves.
 */
function remembered<First extends object, Others extends unknown[], T>(
  make: (first: First, ...others: Others) => T,
): typeof make {
  const lastResults = new WeakMap<First, { others: Others; result: T }>()
  return (first, ...others) => {
    const last = lastResults.get(first)
    if (last?.others.every((input, index) => input === others[index])) return last.result
    const result = make(first, ...others)
    lastResults.set(first, { others, result })
    return result
  }
}

/** `tokens`: the user's, where they have edited the direction's own. */
export const logosOf = remembered((direction: LogoDirection, tokens: DesignTokens, brandName: string) =>
  renderLogos(direction, tokens, brandName),
)

export interface IdentityFile extends Deliverable {
  type: string
  sha256: string
}

export const filesOf = remembered(
  (direction: LogoDirection, tokens: DesignTokens, brief: IdentityBrief): IdentityFile[] => {
    const { color, mono, inverse } = logosOf(direction, tokens, brief.brandName)
    const sizes = [Buffer.byteLength(color), Buffer.byteLength(mono), Buffer.byteLength(inverse)] as const
    return [
      fileOf('logo.svg', color),
      fileOf('logo-mono.svg', mono),
      fileOf('logo-inverse.svg', inverse),
      fileOf('styleguide.md', renderStyleguide({ brief, direction, tokens, sizes })),
    ]
  },
)

const fileOf = (fileName: string, content: string): IdentityFile => ({
  fileName,
  content,
  bytes: Buffer.byteLength(content),
  type: fileName.endsWith('.svg') ? 'image/svg+xml' : 'text/markdown',
  sha256: digestOf(content),
})
