// What stage 03 makes of a direction: its logos and the files that are handed on. The screen is shown them many times a
// second, so they are made anew only when something in them has changed.

import { digestOf } from '../../common/documents'
import type { Deliverable, DesignTokens, IdentityBrief, LogoDirection } from './records'
import { renderLogos } from './render-logos'
import { renderStyleguide } from './styleguide'

/** For inputs that are replaced when they change, never changed themselves. The first one keeps what was made of it. */
function remembered<First extends object, Rest extends unknown[], T>(
  make: (first: First, ...rest: Rest) => T,
): typeof make {
  const known = new WeakMap<First, { rest: Rest; made: T }>()
  return (first, ...rest) => {
    const before = known.get(first)
    if (before?.rest.every((input, at) => input === rest[at])) return before.made
    const made = make(first, ...rest)
    known.set(first, { rest, made })
    return made
  }
}

/** `tokens` are those in force. */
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
