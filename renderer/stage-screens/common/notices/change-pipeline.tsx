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

/**
 * Publishes a template without the stage, and opens the dialog that switches the project to it. Nothing changes before that is
 * confirmed. Members who can't make templates pick an existing one in the dialog.
 */
export function ChangePipeline({ projectId, stage, size = 'sm' }: ChangePipelineProps) {
  const { data: project } = useProject(projectId)
  const navigate = useNavigate()
  const canMakeTemplates = useWorkspace().me?.permissions.canManageTemplates ?? false
  const [isPublishing, setPublishing] = useState(false)
  const [dialog, setDialog] = useState<{ pick: string | null } | null>(null)

  const leaveOut = async () => {
    setPublishing(true)
    const published = canMakeTemplates ? await ask(() => publishWithoutStage(project!, stage)) : null
    setPublishing(false)
    setDialog({ pick: published?.ok ? published.data : null })
  }

  return (
    <>
      <StageActionsGuard>
        <Button size={size} icon={SkipForward} loading={isPublishing} disabled={!project} onClick={leaveOut}>
          Go on without this stage
        </Button>
      </StageActionsGuard>
      {dialog && project && (
        <TemplateSwitchDialog
          project={project}
          initialTemplateId={dialog.pick}
          onClose={() => setDialog(null)}
          // The stage may be gone, or have another number.
          onChanged={() => navigate('/pipeline')}
        />
      )}
    </>
  )
}
