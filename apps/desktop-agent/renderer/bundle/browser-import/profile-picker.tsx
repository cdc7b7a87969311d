/*
 * Shows the selected browser profile as a tile with its initial, name and address, beside a select
 * that offers every profile. Both take their wording from profileIdentity, so a profile reads
 * alike in either place. The picker holds no choice of its own: it reports the picked id through
 * onChange and shows whatever selectedId comes back.
 */
import type { ImportableProfile } from '#shared/browser-import/contract.ts';
import { Select } from '../core/controls/select.tsx';

type Profile = Pick<ImportableProfile, 'id' | 'name' | 'displayName' | 'email'>;

/** How a browser's profile is told from its others: by its person, their address and its own name. */
function profileIdentity({ id, name, displayName, email }: Profile) {
  // Empty strings fall through as well as missing values, so the id is the last resort.
  const shown = displayName || name || id;
  // Displayed as "Ann", a profile named "Work" with id "Profile 1" gets the detail "Work · Profile
  // 1"; without a display name "Work" is already shown, and the detail is just "Profile 1".
  const detail = name && name !== shown ? `${name} · ${id}` : id;
  return { name: shown, email, detail };
}

/** Chooses one of a browser's profiles. */
export function ChromeProfilePicker(props: {
  readonly profiles: readonly Profile[];
  readonly selectedId: string;
  readonly selectId: string;
  readonly label?: string;
  readonly disabled?: boolean;
  readonly onChange: (profileId: string) => void;
}) {
  const { profiles, selectedId, selectId, label = 'Chrome profile', disabled, onChange } = props;
  // An id that matches no profile counts as no selection: the select then falls back to its
  // disabled placeholder option.
  const selected = profiles.find(({ id }) => id === selectedId);
  const identity = selected && profileIdentity(selected);
  return (
    <div className="profile-picker">
      <span className="ui-icon-tile ui-icon-tile--accent" aria-hidden="true">
        {[...(identity?.name ?? '?')][0]?.toUpperCase()}
      </span>
      <span className="settings-two-lines">
        <strong>{identity?.name ?? 'Choose a profile'}</strong>
        {identity && <small>{identity.email || identity.detail}</small>}
      </span>
      <label className="visually-hidden" htmlFor={selectId}>
        {label}
      </label>
      <Select
        id={selectId}
        value={selected?.id ?? ''}
        disabled={disabled}
        onChange={({ currentTarget }) => onChange(currentTarget.value)}
      >
        {!selected && (
          <option value="" disabled>
            Choose a profile
          </option>
        )}
        {profiles.map((profile) => {
          const { name, email, detail } = profileIdentity(profile);
          return (
            <option key={profile.id} value={profile.id}>
              {[name, email, detail].filter(Boolean).join(' · ')}
            </option>
          );
        })}
      </Select>
    </div>
  );
}
