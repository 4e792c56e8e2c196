/** The way out of a stage that can’t work here: the project’s pipeline goes on without it. */
import { SkipForward } from 'lucide-react'
import { useState } from 'react'
import { useNavigate } from 'react-router'
import type { Stage } from '../../../../main/session/records'
import { TemplateSwitchDialog } from '../../../projects/pipeline/template-switch/template-switch-dialog'
import { publishWithoutStage } from '../../../projects/pipeline/template-switch/without-stage'
import { ask, useProject } from '../../../ui/data'
import { Button, type ButtonProps } from '../../../ui/kit'
import { StageActionsGuard, useWorkspace } from '../../../ui/session'

interface ChangePipelineProps extends Pick<ButtonProps, 'size'> {
  projectId: string
  stage: Stage
}

/** The dialog says what changes before anything does. Whoever may make no templates picks one that there is. */
export function ChangePipeline({ projectId, stage, size = 'sm' }: ChangePipelineProps) {
  const { data: project } = useProject(projectId)
  const navigate = useNavigate()
  const mayMake = useWorkspace().me?.permissions.canManageTemplates ?? false
  const [making, setMaking] = useState(false)
  const [open, setOpen] = useState<{ pick: string | null } | null>(null)
  const leaveOut = async () => {
    setMaking(true)
    const made = mayMake ? await ask(() => publishWithoutStage(project!, stage)) : null
    setMaking(false)
    setOpen({ pick: made?.ok ? made.data : null })
  }
  return (
    <>
      <StageActionsGuard>
        <Button size={size} icon={SkipForward} loading={making} disabled={!project} onClick={leaveOut}>
          Go on without this stage
        </Button>
      </StageActionsGuard>
      {open && project && (
        <TemplateSwitchDialog
          project={project}
          initialTemplateId={open.pick}
          onClose={() => setOpen(null)}
          // The stage may be gone, or have another number.
          onChanged={() => navigate('/pipeline')}
        />
      )}
    </>
  )
}
