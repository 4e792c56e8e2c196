/** The kinds that a new stage can have, as the entries of a menu. */
import type { StageKind } from '../../../../main/session/records'
import { STAGE_KINDS } from '../../../projects/template-model'
import { MenuItem, MenuLabel } from '../../../ui/kit'

export const KindItems = ({ onPick }: { onPick: (kind: StageKind) => void }) => (
  <>
    <MenuLabel>Kind of stage</MenuLabel>
    {STAGE_KINDS.map(({ kind, name, note }) => (
      <MenuItem key={kind} label={name} note={note} onClick={() => onPick(kind)} />
    ))}
  </>
)
