// Writes the events of the design stages into the log. Logos, documents and prompts are made from them later, so names in them must
// survive the hiding of secrets.

import type { RunLogChunk } from '../../session/records'
import { line, partsAsTheyAre } from '../common/log'

/** Fields that are written as they are. A brand or a screen may have the same name as a secret, which the log would hide. */
const FIELDS_AS_THEY_ARE = [
  'brandName name fileName tokens colors headingFont bodyFont mark svg svgDark oneColor svgOneColor',
  'id nodeId screenIds featureId screenId features steps components label link',
].flatMap(names => names.split(' '))

export const eventLine = <Event extends { type: string }>(event: Event): RunLogChunk =>
  line.event(partsAsTheyAre(event, FIELDS_AS_THEY_ARE))
