import { ArrowRight } from 'lucide-preact';
import { useEffect, useMemo, useRef, useState } from 'preact/hooks';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { createEpoch } from '#shared/epoch.ts';
import { isOnboardingDiscoverySource } from '#shared/text/onboarding-discovery-sources.ts';
import type { WelcomeFinish, WelcomeServices } from '../../contracts/onboarding/welcome.ts';
import { brandText } from '../core/brand-text.ts';
import { useIsShown } from '../core/bundle-area.tsx';
import { BrandMark } from '../core/controls/brand-mark.tsx';
import { Button } from '../core/controls/button.tsx';
import { keepFocusWithin } from '../core/keep-focus.ts';
import { SurfaceElement } from '../core/surface-element.tsx';
import { OnboardingBrowserSetup, type PrepareSetup } from './setup/browser-setup.tsx';
import { loadBrowserSetupSources } from './setup/import-sources.ts';
import type { BrowserSetupJobs } from './setup/setup-runner.ts';
import './welcome-dialog.css';

const ROOT = 'onboarding-welcome';

/** The first screen of a new person. Everything on it may be left as it is. */
export function OnboardingWelcomeDialog({
  services,
  jobs,
}: {
  readonly services: WelcomeServices;
  readonly jobs: BrowserSetupJobs;
}) {
  const isShown = useIsShown('onboarding', ROOT);
  const prepare = useRef<PrepareSetup>(null);
  const isSubmitted = useRef(false);
  const [isBusy, setBusy] = useState(false);
  const [isImportPlanned, setImportPlanned] = useState(false);
  const discovery = useDiscoverySource(services);
  const loadImportSources = useMemo(() => () => loadBrowserSetupSources(services), [services]);

  useEffect(() => {
    const root = document.getElementById(ROOT);
    const reset = () => {
      isSubmitted.current = false;
      requestAnimationFrame(() => root?.querySelector('h2')?.focus({ preventScroll: true }));
    };
    root?.addEventListener('onboarding-welcome:modechange', reset);
    return () => root?.removeEventListener('onboarding-welcome:modechange', reset);
  }, []);

  useEffect(() => {
    if (!isShown) return;
    const keep = (event: KeyboardEvent) => {
      const root = document.getElementById(ROOT);
      if (event.key === 'Escape') event.preventDefault();
      else if (root && !root.inert) keepFocusWithin(root, event);
    };
    document.addEventListener('keydown', keep);
    return () => document.removeEventListener('keydown', keep);
  }, [isShown]);

  async function submit(): Promise<void> {
    if (isSubmitted.current) return;
    isSubmitted.current = true;
    setBusy(true);
    const chosen = await prepare.current?.().finally(() => setBusy(false));
    if (!chosen) {
      isSubmitted.current = false;
      return;
    }
    discovery.save();
    const detail: WelcomeFinish =
      chosen.length > 0
        ? { startSetup: () => jobs.start(chosen), keepSetup: () => jobs.restore(chosen) }
        : {};
    document
      .getElementById(ROOT)
      ?.dispatchEvent(new CustomEvent('capability-carousel:finish', { bubbles: true, detail }));
  }

  return (
    <SurfaceElement
      surface="onboarding"
      as="section"
      id={ROOT}
      className="onboarding-welcome"
      role="dialog"
      aria-modal="true"
      aria-labelledby="onboarding-welcome-title"
      aria-describedby="onboarding-welcome-intro"
      hidden
    >
      <header className="onboarding-welcome-bar">
        <BrandMark size={22} />
        <strong aria-hidden="true">{BRAND_NAME}</strong>
        <h1 id="onboarding-welcome-title" className="visually-hidden">
          {brandText('Welcome to {{BRAND_NAME}}')}
        </h1>
        <p id="onboarding-welcome-intro" className="visually-hidden">
          Your everyday browser with AI built in. Browser import and invitation codes are optional.
        </p>
      </header>
      {isShown && (
        <OnboardingBrowserSetup
          loadImportSources={loadImportSources}
          loadAccount={services.loadAccount}
          requestVerification={services.requestVerification}
          claimReferral={services.claimReferral}
          onImportSelectionChange={setImportPlanned}
          discoverySource={discovery.source}
          onDiscoverySourceChange={discovery.choose}
          prepare={prepare}
          onSubmit={submit}
        />
      )}
      <footer>
        <Button id="onboarding-welcome-continue" variant="primary" disabled={isBusy} onClick={submit}>
          {isBusy
            ? 'Activating invitation…'
            : isImportPlanned
              ? 'Import and start browsing'
              : 'Start browsing'}
          <ArrowRight size={16} aria-hidden="true" />
        </Button>
      </footer>
    </SurfaceElement>
  );
}

/** How the person heard of the product: what they said before, unless they say something else now. */
function useDiscoverySource({ loadDiscoverySource, saveDiscoverySource }: WelcomeServices) {
  const [source, setSource] = useState('');
  const isChosen = useRef(false);
  const loads = useMemo(createEpoch, []);

  useEffect(() => {
    const isLatest = loads.begin();
    loadDiscoverySource?.().then(
      (found) => {
        if (isLatest() && !isChosen.current && isOnboardingDiscoverySource(found)) setSource(found);
      },
      () => {},
    );
  }, [loadDiscoverySource]);

  return {
    source,
    choose(value: string) {
      isChosen.current = true;
      setSource(value);
    },
    save() {
      if (isOnboardingDiscoverySource(source)) saveDiscoverySource?.(source).catch(() => {});
    },
  };
}
