import { useEffect, useState } from 'preact/hooks';
import { BRAND_NAME } from '#shared/brand-config.ts';
import type { AppInfo } from '#shared/settings/contract.ts';
import { copyText } from '../../page/utilities/copy-text.ts';
import { Button } from '../core/controls/button.tsx';
import { tellFailure } from './notices.ts';
import './model-notice.css';

const SETTINGS = 'ORVAN_MODEL_URL=http://localhost:8080/v1 ORVAN_MODEL_NAME=my-model';

/** Says under Home's composer that no language model is connected, and how to connect one. */
export function ModelNotice() {
  const [info, setInfo] = useState<AppInfo | null>(null);
  const [isCopied, setCopied] = useState(false);

  useEffect(() => {
    window.orvanBrowser?.getAppInfo?.().then(setInfo, () => {});
  }, []);

  if (info?.languageModel !== 'none') return null;
  const command = `${SETTINGS} ${info.startCommand}`;
  const copy = () =>
    copyText(command).then(
      () => setCopied(true),
      (failure) => tellFailure(failure, 'Couldn’t copy the command.'),
    );

  return (
    <details className="model-notice">
      <summary>
        No language model is connected. <span>How to connect one</span>
      </summary>
      <p>
        {BRAND_NAME} thinks with a language model of your choice: any server that speaks the common
        chat-completions form, on this machine or elsewhere. Close {BRAND_NAME} and start it with the address
        and the name of yours:
      </p>
      <div className="model-notice-command">
        <code>{command}</code>
        <Button type="button" size="compact" onClick={copy}>
          {isCopied ? 'Copied' : 'Copy'}
        </Button>
      </div>
      {info.packaged && (
        <p>
          To start it from the desktop’s menu, write the two settings into{' '}
          <code>~/.config/environment.d/orvanta.conf</code>, one on each line, and log in again.
        </p>
      )}
    </details>
  );
}
