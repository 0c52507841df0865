// Opens the system's dialogs for choosing files and folders.

import { execFile } from 'node:child_process';
import { sep } from 'node:path';
import { promisify } from 'node:util';
import type { CDPSession } from 'puppeteer-core';

export interface Picker {
  /** The paths of the chosen files; empty when the user cancelled. `extensions` have no dot. */
  pickFiles(options: { extensions: string[]; multiple?: boolean }): Promise<string[]>;
  /** Null when the user cancelled. */
  pickFolder(title: string): Promise<string | null>;
}

export function createPicker(client: CDPSession): Picker {
  return {
    async pickFiles({ extensions, multiple = false }) {
      const accept = extensions.map((extension) => `.${extension}`).join();
      return (await chooseInPage(client, { accept, multiple })).map(({ path }) => path);
    },
    async pickFolder(title) {
      for (const [command, args] of folderDialogs(title)) {
        try {
          const { stdout } = await promisify(execFile)(command, args, { windowsHide: true });
          return stdout.replace(/\r?\n$/, '') || null;
        } catch (error) {
          if ((error as NodeJS.ErrnoException).code !== 'ENOENT') return null; // cancelled
        }
      }
      // The browser's own dialog is the last choice, since its texts are about an upload. It returns files
      // and not the folder.
      const [file] = await chooseInPage(client, { webkitdirectory: true });
      if (!file) return null;
      const depth = file.relativePath.split('/').length - 1;
      return file.path.split(sep).slice(0, -depth).join(sep) || sep;
    },
  };
}

function folderDialogs(title: string): [command: string, args: string[]][] {
  if (process.platform === 'darwin') {
    const script = 'on run argv\nPOSIX path of (choose folder with prompt (item 1 of argv))\nend run';
    return [['osascript', ['-e', script, title]]];
  }
  if (process.platform === 'win32') {
    const script = [
      'Add-Type -AssemblyName System.Windows.Forms',
      '$dialog = New-Object System.Windows.Forms.FolderBrowserDialog',
      `$dialog.Description = '${title.replaceAll("'", "''")}'`,
      '[Console]::OutputEncoding = [Text.Encoding]::UTF8',
      // Without an owner, the dialog would open behind the window.
      '$owner = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }',
      "if ($dialog.ShowDialog($owner) -eq 'OK') { $dialog.SelectedPath }",
    ];
    return [['powershell.exe', ['-NoProfile', '-STA', '-Command', script.join('; ')]]];
  }
  const kde = process.env.XDG_CURRENT_DESKTOP?.includes('KDE');
  const dialogs: [string, string[]][] = [
    ['zenity', ['--file-selection', '--directory', `--title=${title}`]],
    ['kdialog', ['--title', title, '--getexistingdirectory']],
  ];
  return kde ? dialogs.reverse() : dialogs;
}

interface FileInput {
  accept?: string;
  multiple?: boolean;
  webkitdirectory?: boolean;
}

interface ChosenFile {
  path: string;
  /** Begins with the chosen folder's name; empty for single files. */
  relativePath: string;
}

/** Opens the dialog of a file input. The page only gets names; the browser provides the path. */
async function chooseInPage(client: CDPSession, input: FileInput): Promise<ChosenFile[]> {
  const expression = `(${openFileInput})(${JSON.stringify(input)})`;
  const forever = { timeout: 0 };
  const chosen = await client.send(
    'Runtime.evaluate',
    { expression, awaitPromise: true, userGesture: true },
    forever,
  );
  const { objectId } = chosen.result;
  if (!objectId) return [];
  const { result } = await client.send('Runtime.getProperties', { objectId, ownProperties: true });
  const files: ChosenFile[] = [];
  for (const { value } of result) {
    if (value?.className !== 'File' || !value.objectId) continue;
    const { path } = await client.send('DOM.getFileInfo', { objectId: value.objectId });
    const relative = await client.send('Runtime.callFunctionOn', {
      objectId: value.objectId,
      functionDeclaration: 'function () { return this.webkitRelativePath; }',
    });
    files.push({ path, relativePath: relative.result.value });
    if (input.webkitdirectory) break;
  }
  await client.send('Runtime.releaseObject', { objectId });
  return files;
}

function openFileInput(properties: FileInput): Promise<File[]> {
  return new Promise((resolve) => {
    const input = Object.assign(document.createElement('input'), { type: 'file', ...properties });
    input.addEventListener('change', () => resolve([...(input.files ?? [])]));
    input.addEventListener('cancel', () => resolve([]));
    input.click();
  });
}
