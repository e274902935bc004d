import type { Need, Program } from './Program'

/** The login of a provider's client, which is stored in the home folder. */
export const loginAt = (places: string, what: string, use: Need['use'] = 'changes'): Need[] => [
  { use, what: `${what}登录信息`, places },
]

/**
 * Matches the subcommand anywhere in the call, so options may come before it. `fput` is listed
 * beside `put` because the word boundary keeps `put` from matching inside it.
 */
const storageCalls = /\b(?:cp|upload|sync|put|fput)\b/

/** Clients of cloud providers, and programs that set up machines there. */
export const clouds: readonly Program[] = [
  {
    names: 'aws',
    changes: {
      lasting: { remote: 'sync --delete\nrm|rb|delete*|terminate*|remove*|purge*|deregister*' },
    },
    sends: { files: [[/^s3 (?:cp|mv|sync) .*\bs3:\/\/\S+(?: --.*)?$/, 'aws']] },
    needs: loginAt('.aws', 'AWS '),
    prints: { secrets: [[/^configure (?:get|export-credentials)\b/, '.aws']] },
  },
  { names: 'sam eksctl', needs: loginAt('.aws', 'AWS ') },
  { names: 'cdk', changes: { lasting: { remote: 'destroy' } }, needs: loginAt('.aws', 'AWS ') },
  {
    names: 'az',
    changes: { lasting: { remote: 'delete|destroy|purge' } },
    needs: loginAt('.azure', 'Azure '),
    prints: { secrets: [[/^account get-access-token\b/, '.azure']] },
  },
  {
    names: 'gcloud',
    changes: { lasting: { remote: 'delete|destroy|purge' } },
    sends: {
      files: [[/\b(?:cp|mv|rsync|deploy|submit)\b.*(?:gs:\/\/\S+|deploy.*|submit.*)$/, 'google cloud']],
    },
    needs: loginAt('.config/gcloud', 'Google Cloud '),
    prints: { secrets: [[/^auth .*print-\S*token/, '.config/gcloud']] },
  },
  {
    names: 'gsutil',
    changes: { lasting: { remote: 'rm|rb' } },
    sends: { files: [[/\b(?:cp|mv|rsync)\b.*gs:\/\/\S+$/, 'google cloud']] },
  },
  {
    names: 'doctl',
    changes: { lasting: { remote: 'delete|destroy|purge' } },
    needs: loginAt('.config/doctl', 'DigitalOcean '),
  },
  { names: 'hcloud', changes: { lasting: { remote: 'delete|destroy|purge' } } },
  { names: 'aliyun', needs: loginAt('.aliyun', '阿里云') },
  {
    names: 'ossutil ossutil64',
    sends: { files: [[storageCalls, '对象存储']] },
    needs: loginAt('.ossutilconfig', '阿里云', 'reads'),
  },
  { names: 'tccli', needs: loginAt('.tccli', '腾讯云') },
  { names: 'coscli coscmd qshell obsutil', sends: { files: [[storageCalls, '对象存储']] } },
  { names: 's3cmd', needs: loginAt('.s3cfg', 'S3 ', 'reads') },
  {
    names: 'rclone',
    changes: { lasting: { remote: 'delete|purge|sync|move|rmdir|rmdirs' } },
    sends: { files: [[/^(?:copy|copyto|sync|move|moveto|rcat)\b.* \S+:\S*$/, 'rclone']] },
    needs: loginAt('.config/rclone', 'rclone '),
  },
  { names: 'terraform tofu pulumi', changes: { lasting: { remote: 'destroy|apply|up' } } },
]
