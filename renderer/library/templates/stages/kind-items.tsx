/** The kinds that a new stage can have, as the entries of a menu. */
import { STAGE_KINDS, usualStage } from '../../../../common/stage-kinds'
import type { StageKind } from '../../../../main/session/records'
import { KIND_NOTE } from '../../../projects/template-model'
import { MenuItem, MenuLabel } from '../../../ui/kit'

export const KindItems = ({ onPick }: { onPick: (kind: StageKind) => void }) => (
  <>
    <MenuLabel>Kind of stage</MenuLabel>
    {STAGE_KINDS.map(kind => (
      <MenuItem
        key={kind}
        label={usualStage(kind).name}
        note={KIND_NOTE[kind]}
        onClick={() => onPick(kind)}
      />
    ))}
  </>
)
