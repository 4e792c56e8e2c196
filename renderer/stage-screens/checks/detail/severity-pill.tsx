/*
 * Draws the severity of a finding as a pill, with tone and label from SEVERITY.
 */
import type { Severity } from '../../../../main/stages/checks/records'
import { Pill } from '../../../ui/kit'
import { SEVERITY } from '../words'

export const SeverityPill = ({ severity }: { severity: Severity }) => (
  <Pill tone={SEVERITY[severity].tone}>{SEVERITY[severity].label}</Pill>
)
