// Events of the design stages. Logos, documents and prompts are made from them again.

import type { RunLogChunk } from '../../session/records'
import { line, partsAsTheyAre } from '../common/log'

/** A brand or a screen may be called like a secret, and must not lose its name for it. */
const READ_ON = [
  'brandName name fileName tokens colors headingFont bodyFont mark svg svgDark oneColor svgOneColor',
  'id nodeId screenIds featureId screenId features steps components label link',
].flatMap(names => names.split(' '))

export const eventLine = <Event extends { type: string }>(event: Event): RunLogChunk =>
  line.event(partsAsTheyAre(event, READ_ON))
