/** The way out of a stage that can’t work here: the project’s pipeline goes on without it. */
import { ArrowLeftRight } from 'lucide-react'
import { useState } from 'react'
import { useNavigate } from 'react-router'
import { TemplateSwitchDialog } from '../../../projects/pipeline/template-switch/template-switch-dialog'
import { useApi } from '../../../ui/data'
import { Button, type ButtonProps } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'

export interface ChangePipelineProps extends Pick<ButtonProps, 'size'> {
  projectId: string
}

export function ChangePipeline({ projectId, size = 'sm' }: ChangePipelineProps) {
  const { data: project } = useApi(
    'pipeline.getProject',
    () => window.plovin!.pipeline.getProject(projectId),
    [projectId],
  )
  const navigate = useNavigate()
  const [open, setOpen] = useState(false)
  return (
    <>
      <StageActionsGuard>
        <Button size={size} icon={ArrowLeftRight} disabled={!project} onClick={() => setOpen(true)}>
          Change pipeline
        </Button>
      </StageActionsGuard>
      {open && project && (
        <TemplateSwitchDialog
          project={project}
          onClose={() => setOpen(false)}
          // The stage may be gone, or have another number.
          onChanged={() => navigate('/pipeline')}
        />
      )}
    </>
  )
}
