/** Names that a container finds at an address of the user’s choice. */
import type { ReactNode } from 'react'
import { MAX_EXTRA_HOSTS } from '../../../../common/deployments'
import { PairsField } from './pairs-field'
import type { ExtraHostRow } from './rows'

interface ExtraHostsFieldProps {
  value: readonly ExtraHostRow[]
  /**
   * Gets a new array of all rows after each edit, addition or removal; `value` itself is left
   * unchanged.
   */
  onChange: (rows: ExtraHostRow[]) => void
  disabled?: boolean
  hint: ReactNode
}

/**
 * The sides' keys and those of `blank` must be the fields of ExtraHostRow. Without a `clean`, text
 * stays as typed, colons included, until extraHostValues trims it.
 */
export const ExtraHostsField = (field: ExtraHostsFieldProps) => (
  <PairsField
    {...field}
    label="Extra hosts"
    item="host"
    max={MAX_EXTRA_HOSTS}
    blank={{ host: '', ip: '' }}
    sides={[
      {
        key: 'host',
        head: 'Host',
        id: 'extra-host',
        name: 'Host',
        placeholders: ['host.docker.internal'],
      },
      { key: 'ip', head: 'IP', id: 'extra-ip', name: 'IP', placeholders: ['host-gateway'] },
    ]}
  />
)
