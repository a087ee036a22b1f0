/** Dialogs of Windows, shown by PowerShell. */
import type { DialogTool } from '../dialogs.ts'
import { runPowerShell, type RunTool } from '../runTool.ts'

/**
 * Sizes are numbers: in a text, .NET looks for the separator of lists in the user's region, which often is ";".
 *
 * Without an owner a dialog can open behind the application, so it gets one that stays on top. It is shown, though
 * nobody sees it: the first window of a program that was started without its console may stay hidden.
 */
const OWNER = `
Add-Type -AssemblyName System.Windows.Forms, System.Drawing
$owner = New-Object Windows.Forms.Form -Property @{
  TopMost = $true; Opacity = 0; ShowInTaskbar = $false; StartPosition = 'CenterScreen'; Size = New-Object Drawing.Size 1, 1 }
$owner.Show()
$owner.Activate()`

const OPEN = `${OWNER}
if ($data.directory) {
  $dialog = New-Object Windows.Forms.FolderBrowserDialog -Property @{ Description = $data.title; SelectedPath = $data.path }
  if ($dialog.ShowDialog($owner) -eq 'OK') { $chosen = @($dialog.SelectedPath) }
} else {
  $dialog = New-Object $(if ($data.save) { 'Windows.Forms.SaveFileDialog' } else { 'Windows.Forms.OpenFileDialog' })
  $dialog.Title = $data.title; $dialog.Filter = $data.filter
  if ($data.path) { $dialog.InitialDirectory = Split-Path $data.path; $dialog.FileName = Split-Path $data.path -Leaf }
  if ($data.multiple) { $dialog.Multiselect = $true }
  if ($dialog.ShowDialog($owner) -eq 'OK') { $chosen = @($dialog.FileNames) }
}
ConvertTo-Json -Compress @{ chosen = $chosen }`

const ASK = `${OWNER}
$form = New-Object Windows.Forms.Form -Property @{
  Text = $data.title; AutoSize = $true; AutoSizeMode = 'GrowAndShrink'; FormBorderStyle = 'FixedDialog'
  MaximizeBox = $false; MinimizeBox = $false; StartPosition = 'CenterScreen'; TopMost = $true; Padding = 12 }
$rows = New-Object Windows.Forms.FlowLayoutPanel -Property @{ FlowDirection = 'TopDown'; AutoSize = $true }
$rows.Controls.Add((New-Object Windows.Forms.Label -Property @{
  Text = $data.text; UseMnemonic = $false; AutoSize = $true; MaximumSize = New-Object Drawing.Size 480, 0 }))
$row = New-Object Windows.Forms.FlowLayoutPanel -Property @{ AutoSize = $true }
$script:pressed = $null
for ($i = 0; $i -lt $data.buttons.Count; $i++) {
  $button = New-Object Windows.Forms.Button -Property @{
    Text = $data.buttons[$i]; UseMnemonic = $false; Tag = $i; AutoSize = $true }
  $button.Add_Click({ $script:pressed = $this.Tag; $form.Close() })
  $row.Controls.Add($button)
  if ($i -eq $data.defaultId) { $form.AcceptButton = $button }
}
$rows.Controls.Add($row); $form.Controls.Add($rows)
[void]$form.ShowDialog($owner)
ConvertTo-Json -Compress @{ pressed = $script:pressed }`

/** Characters. More fits on no screen, nor into the variable in which it reaches the dialog. */
const LONGEST_TEXT = 8000

export function windowsDialogs(run: RunTool): DialogTool {
  async function show<Answer>(script: string, data: object): Promise<Answer> {
    const { code, stdout, stderr } = await runPowerShell(run, script, data)
    if (code !== 0) throw new Error(`The dialog could not be shown. ${stderr.trim()}`)
    return JSON.parse(stdout) as Answer
  }

  async function choose(data: object): Promise<string[] | undefined> {
    return (await show<{ chosen: string[] | null }>(OPEN, data)).chosen ?? undefined
  }

  return {
    open: ({ title = '', defaultPath = '', filters = [], properties = [] }) =>
      choose({
        title,
        path: defaultPath,
        filter: toFilter(filters),
        directory: properties.includes('openDirectory'),
        multiple: properties.includes('multiSelections'),
      }),
    save: async ({ title = '', defaultPath = '', filters = [] }) =>
      (await choose({ title, path: defaultPath, filter: toFilter(filters), save: true }))?.[0],
    async ask({ title = '', text, buttons, defaultId = 0 }) {
      const { pressed } = await show<{ pressed: number | null }>(ASK, {
        title,
        text: text.slice(0, LONGEST_TEXT),
        buttons,
        defaultId,
      })
      return pressed ?? undefined
    },
  }
}

function toFilter(filters: { name: string; extensions: string[] }[]): string {
  return filters
    .map(({ name, extensions }) => `${name}|${extensions.map((extension) => `*.${extension}`).join(';')}`)
    .join('|')
}
