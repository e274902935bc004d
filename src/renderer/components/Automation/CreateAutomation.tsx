/*
 * The dialog in which a new automation is filled in, checked and handed to `automationScheduler`.
 * `CreateAutomation` owns the form through `useDialogDraft`; the parts below hold no form values
 * of their own and report each edit as a partial change. On submit the form is turned into an
 * automation, checked, and created only if neither the form nor its folder has a problem.
 */
import { useId } from 'react'
import { automationScheduler } from '../../stores/automations/automationScheduler'
import { useRecentWorkspaces } from '../../stores/useRecentWorkspaces'
import { Icon } from '../../theme/Icon'
import { Button, IconButton } from '../controls/buttons/Button'
import { FormRow, Select, TextArea, TextField } from '../controls/Fields'
import { Notice } from '../controls/Notice'
import { Dialog } from '../controls/overlays/Dialog'
import { allowNotifications } from '../controls/overlays/notify'
import { showToast } from '../controls/overlays/Toast'
import { Segments } from '../controls/layout/Tabs'
import { useDialogDraft } from '../controls/useDraft'
import { useAction } from '../controls/buttons/useAction'
import { automationFrom, newForm, problemOf, withDay, type AutomationForm } from './automationForm'
import { WEEKDAYS } from './describeAutomation'
import type { AutomationTemplate } from './templates'

/**
 * The ids are the values of `frequencyType`. They decide which fields `Times` shows and whether a
 * date range is offered.
 */
const FREQUENCIES = [
  { id: 'daily', label: '每天' },
  { id: 'interval', label: '按间隔' },
  { id: 'once', label: '单次' },
] as const

const UNITS = [
  { id: 'minutes', label: '分钟' },
  { id: 'hours', label: '小时' },
  { id: 'days', label: '天' },
] as const

/**
 * What each part of the form receives: the whole form to read, and a function that takes only the
 * fields that change.
 */
interface PartProps {
  form: AutomationForm
  change(changes: Partial<AutomationForm>): void
}

interface CreateAutomationProps {
  /** Provides the form's initial values. */
  template?: AutomationTemplate
  onClose(): void
}

export function CreateAutomation({ template, onClose }: CreateAutomationProps) {
  // The key contains the template's id, so that the drafts of different templates are kept apart;
  // without a template it is 'automation new'. `newForm` is passed as a function and gives the
  // initial values.
  const { form, change, leave } = useDialogDraft(
    `automation ${template?.id ?? 'new'}`,
    () => newForm(template),
    onClose,
  )
  const { isBusy, notice, run } = useAction()
  // The submit button sits in the dialog's footer, outside the form element, and is tied to it by
  // this id. `useId` keeps it unique in the document.
  const formId = useId()
  const create = async () => {
    // Runs before the check, so `automationFrom` must cope with a form that is still incomplete.
    const automation = automationFrom(form)
    // The host is asked about the folder only if the form itself has no problem, and the user sees
    // one problem at a time.
    const problem = problemOf(form) ?? (await folderProblem(automation.workspace))
    if (problem) showToast(problem)
    else {
      // Reached only without a problem. Otherwise the dialog stays open with everything that was
      // entered.
      leave()
      allowNotifications()
      showToast(`✅ 自动化已创建: "${automationScheduler.create(automation).name}"`)
    }
    return ''
  }
  return (
    <Dialog
      title={
        <>
          <Icon name={template?.icon ?? 'Plus'} size={18} />
          创建自动化任务
        </>
      }
      className="automation-create"
      width={520}
      onClose={onClose}
      footer={
        <>
          <Notice {...notice} />
          <Button onClick={leave}>取消</Button>
          <Button kind="primary" type="submit" form={formId} disabled={isBusy}>
            创建自动化
          </Button>
        </>
      }
    >
      <form
        id={formId}
        noValidate
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault()
          // `isBusy` disables the button during the action, because looking up the folder takes a
          // moment in which a second click would be possible.
          void run(create, '创建失败')
        }}
      >
        <FormRow isStacked label="任务名称 *">
          <TextField placeholder="输入任务名称…" value={form.name} onChange={(name) => change({ name })} />
        </FormRow>
        <Folder form={form} change={change} />
        <FormRow isStacked label="提示词 *">
          <TextArea
            rows={3}
            placeholder="描述这个自动化任务要做什么…"
            value={form.prompt}
            onChange={(prompt) => change({ prompt })}
          />
        </FormRow>
        <FormRow isStacked label="执行频率">
          <Segments
            label="执行频率"
            choices={FREQUENCIES}
            current={form.frequencyType}
            onChange={(frequencyType) => change({ frequencyType })}
          />
        </FormRow>
        <Times key={form.frequencyType} form={form} change={change} />
        {form.frequencyType !== 'once' && <DateRange form={form} change={change} />}
      </form>
    </Dialog>
  )
}

/** Checks the folder now, because a wrong path would only be noticed during an unattended run. */
async function folderProblem(folder?: string): Promise<string | undefined> {
  // No folder is allowed: the empty object has no 'error', so the result is undefined, which means
  // no problem.
  const found = folder ? await hostApi.workspace.listFolder(folder) : {}
  return 'error' in found ? `⚠️ 工作空间不存在或无法打开：${folder}` : undefined
}

/**
 * The path can be typed, taken from the recent folders or chosen in the host's dialog. All three
 * end in the same `workspace` field.
 */
function Folder({ form: { workspace }, change }: PartProps) {
  const recent = useRecentWorkspaces()
  const choose = async () => {
    const folder = await hostApi.workspace.chooseFolder()
    // Without a chosen folder the path entered before is kept.
    if (folder) change({ workspace: folder.path })
  }
  return (
    <FormRow
      isStacked
      label="添加工作空间 (可选)"
      hint={!workspace && '提醒和问答不需要文件夹。要读写文件的任务，不填时在默认文件夹里进行。'}
    >
      <TextField
        placeholder="选择或输入工作空间路径…"
        suggestions={recent.map(({ path }) => path)}
        value={workspace}
        onChange={(workspace) => change({ workspace })}
      />
      <IconButton icon="Folder" label="选择文件夹" onClick={choose} />
    </FormRow>
  )
}

/**
 * Fields for when the task runs. A single run needs just date and time, so it returns early and
 * shows no weekdays. The parent sets `frequencyType` as key, so switching mounts these fields anew
 * and the interval field takes its `defaultValue` from the form again.
 */
function Times({ form, change }: PartProps) {
  // The interval field is uncontrolled, so it can be empty while a number is typed. The form
  // nevertheless always gets a whole number of at least 1: '' and '0' give 1 through `|| 1`, '-5'
  // gives 1 through `Math.max`, and '2.7' gives 2. On blur the field shows that number.
  const { frequencyType, dailyTime, onceDateTime, intervalNum, intervalUnit } = form
  if (frequencyType === 'once')
    return (
      <FormRow isStacked label="执行时间">
        <TextField
          type="datetime-local"
          value={onceDateTime}
          onChange={(onceDateTime) => change({ onceDateTime })}
        />
      </FormRow>
    )
  return (
    <>
      {frequencyType === 'daily' ? (
        <FormRow isStacked label="执行时间">
          <TextField type="time" value={dailyTime} onChange={(dailyTime) => change({ dailyTime })} />
        </FormRow>
      ) : (
        <FormRow isStacked label="间隔">
          <TextField
            type="number"
            min={1}
            max={999}
            defaultValue={intervalNum}
            onChange={(text) => change({ intervalNum: Math.max(1, Math.floor(Number(text)) || 1) })}
            onBlur={({ target }) => (target.value = String(intervalNum))} // shows the value that is used
          />
          <Select
            options={UNITS}
            value={intervalUnit}
            onChange={(intervalUnit) => change({ intervalUnit })}
          />
        </FormRow>
      )}
      <Days form={form} change={change} />
    </>
  )
}

/**
 * The index in `WEEKDAYS` is the day number stored in `selectedDays`, so reordering the names
 * would change the meaning of saved days. The buttons need `type="button"`, because a plain button
 * within a form submits it.
 */
const Days = ({ form: { selectedDays }, change }: PartProps) => (
  <div className="form-row" data-stacked role="group" aria-label="执行日期">
    <span>执行日期</span>
    <div className="automation-weekdays">
      {WEEKDAYS.map((name, day) => (
        <button
          key={name}
          type="button"
          aria-label={`周${name}`}
          aria-pressed={selectedDays.includes(day)}
          onClick={() => change({ selectedDays: withDay(selectedDays, day) })}
        >
          {name}
        </button>
      ))}
    </div>
  </div>
)

/**
 * Both ends are optional. The start date limits what the picker for the end offers; while it is
 * empty, `min` is empty too and sets no limit.
 */
const DateRange = ({ form: { dateFrom, dateTo }, change }: PartProps) => (
  <div className="form-row" data-stacked role="group" aria-label="生效日期区间">
    <span>生效日期区间 (可选，留空表示始终生效)</span>
    <div>
      <TextField
        type="date"
        aria-label="开始日期"
        value={dateFrom}
        onChange={(dateFrom) => change({ dateFrom })}
      />
      至
      <TextField
        type="date"
        aria-label="结束日期"
        min={dateFrom}
        value={dateTo}
        onChange={(dateTo) => change({ dateTo })}
      />
    </div>
  </div>
)
