// Projects whose live version a deployment has stopped to make room for the next one. Should the application end before there
// is one that answers, its next start brings the live version back.

import { unfinishedDeployments } from '../../common/deploying/unfinished'

export const { note: noteStopped, lookAt: lookAtStopped } = unfinishedDeployments('stage08/stopped.json')
