/** The ports that a container answers on, and those of its host that lead there. The first is the application’s own. */
import type { ReactNode } from 'react'
import { MAX_PORTS } from '../../../../common/deployments'
import { PairsField } from './pairs-field'
import { digits, type PortRow } from './rows'

interface PortsFieldProps {
  value: readonly PortRow[]
  onChange: (rows: PortRow[]) => void
  disabled?: boolean
  hint: ReactNode
  /** The ports that apply while the first row is empty. */
  placeholder?: PortRow
}

export const PortsField = ({ placeholder, ...field }: PortsFieldProps) => (
  <PairsField
    {...field}
    label="Ports"
    item="port"
    between="→"
    numeric
    clean={digits}
    max={MAX_PORTS}
    blank={{ container: (!field.value.length && placeholder?.container) || '', host: '' }}
    sides={[
      {
        key: 'container',
        head: 'Container',
        id: 'port-container',
        name: 'Container port',
        placeholders: [placeholder?.container || '3000', '3000'],
      },
      {
        key: 'host',
        head: 'Host',
        id: 'port-host',
        name: 'Host port',
        placeholders: [placeholder?.host || '8080', '8080'],
      },
    ]}
  />
)
