// For the tests of the visual identity: a brand, and a direction with its mark.

import type { ProposedDirection } from './document'
import type { BrandKit, DesignTokens, PickedLogo } from './records'
import { recordOf } from './render-logos'

/**
 * A kit with gaps: no logos, no body font, no roles, and one color without a name.
 */
export const KIT: BrandKit = {
  logo: null,
  logoDark: null,
  colors: [
    { name: '', role: '', hex: '#101010' },
    { name: 'Snow', role: '', hex: '#FFFFFF' },
    { name: 'Sea', role: '', hex: '#0F7287' },
  ],
  headingFont: { family: 'Lora', weight: 700 },
  bodyFont: null,
  notes: '',
}

/**
 * An SVG without shapes. Its one color is also in KIT, as Sea.
 */
export const LOGO: PickedLogo = { fileName: 'shop.svg', svg: '<svg/>', colors: ['#0F7287'], from: 'svg' }

/**
 * PROPOSED holds this very object, not a copy: a test that wants other tokens has to make a new
 * object, or it changes both.
 */
export const TOKENS: DesignTokens = {
  colors: [
    { name: 'Indigo', role: 'Primary', hex: '#2F3BAE' },
    { name: 'Ink', role: 'Text', hex: '#14172B' },
    { name: 'Paper', role: 'Surface', hex: '#F7F7FB' },
  ],
  headingFont: 'Sora',
  headingWeight: 700,
  bodyFont: 'Inter',
  bodyWeight: 400,
  spacing: 8,
  radius: 6,
}

/**
 * The first mark color is the primary one of TOKENS, the second is in no palette here, just as in
 * TRACED.
 */
const PROPOSED: ProposedDirection = {
  id: 'A',
  name: 'Open door',
  summary: 'Indigo on light',
  rationale: 'Doors are what it sells.',
  markPrompt: 'A door',
  markColors: ['#2F3BAE', '#FF0000'],
  tokens: TOKENS,
}

/** One of its colors is in the palette. */
const TRACED = {
  size: 256,
  width: 256,
  height: 256,
  layers: [
    { hex: '#2F3BAE', d: 'M0 0L9 0Z' },
    { hex: '#FF0000', d: 'M1 1L9 9Z' },
  ],
}

/**
 * Made by the same call as in `withMark`, but without `lockTokens`, so no kit has a say in its
 * tokens.
 */
export const DIRECTION = recordOf(PROPOSED, TRACED, 'chatgpt', null)
