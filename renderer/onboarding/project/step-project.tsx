/** The welcome's step "project". */
import type { MeRecord } from '../../../main/session/account-records'
import type { Project } from '../../../main/session/records'
import type { Role } from '../../../services/accounts/tables'
import { WizardFooter, WizardStep } from '../frame/parts'
import { STEP_META } from '../frame/steps'

export interface StepProjectProps {
  templateId: string | null
  /** The user has chosen it a moment ago. */
  templateFromStep: boolean
  permissions: MeRecord['permissions'] | null
  role: Role | null
  onRepository: () => void
  onFinish: (project: Project | null) => void
  onBack: () => void
  onSkip: () => void
}

export const StepProject = ({ onFinish, onBack, onSkip }: StepProjectProps) => (
  <WizardStep
    title={STEP_META.project.title}
    subtitle={STEP_META.project.description}
    footer={
      <WizardFooter
        onBack={onBack}
        onSkip={onSkip}
        primary={{ label: 'Continue', onClick: () => onFinish(null) }}
      />
    }
  >
    {null}
  </WizardStep>
)
