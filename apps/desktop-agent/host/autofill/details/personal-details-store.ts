// What a person has saved for website forms, in `personal-details.json` of their profile.
import { copyFile } from 'node:fs/promises';
import { join } from 'node:path';

import { atomicWrite } from '#common/storage/atomic-write.ts';
import { reportDamage } from '#common/storage/damage-reports.ts';
import {
  type PersonalDetailField,
  type PersonalDetails,
  profileFieldCatalog,
} from '#shared/autofill/personal-details-fields.ts';
import { membersOf } from '#shared/checks.ts';
import { fileChanges, readJsonFile, type Sealing, seal, unseal } from './sealed-file.ts';
import { validatePersonalDetails } from './validate-personal-details.ts';

export interface PersonalDetailsStore {
  read(): Promise<PersonalDetails>;
  /** The details as they were saved. */
  write(details: unknown): Promise<PersonalDetails>;
}

interface DetailsFile {
  readonly version: 2;
  /** Of the fields that anybody may know. */
  readonly values: Partial<PersonalDetails>;
  /** The others, sealed as one text; missing while there are none. */
  readonly encrypted?: string;
}

/** Without `sealing` it reads and writes only what is not sensitive. */
export function createPersonalDetailsStore(profileFolder: string, sealing?: Sealing): PersonalDetailsStore {
  const file = join(profileFolder, 'data', 'personal-details.json');

  async function read(): Promise<PersonalDetails> {
    const saved = await readJsonFile(file);
    if (saved === undefined) return validatePersonalDetails({});
    const { version, values, encrypted } = membersOf(saved);
    // The first version had nothing sealed.
    if (version === 1) return validatePersonalDetails(values);
    if (version !== 2) throw new Error('Unsupported personal details version.');
    const open = membersOf(values);
    if (profileFieldCatalog.some(({ key, sensitive }) => sensitive && open[key]))
      throw new Error('Invalid saved autofill format.');
    if (!encrypted) return validatePersonalDetails(open);
    if (!sealing) throw new Error('Unlock secure storage to access saved autofill details.');
    const secrets = await unseal(sealing, encrypted);
    if (secrets === undefined) await setAsideSecrets(encrypted);
    return validatePersonalDetails({ ...open, ...membersOf(secrets) });
  }

  /** Goes on with what is open. A copy of the file keeps what nobody can read any more. */
  const setAsideSecrets = (unreadable: unknown) =>
    fileChanges.run(file, async () => {
      const { encrypted, ...others } = membersOf(await readJsonFile(file));
      if (encrypted !== unreadable) return;
      await copyFile(file, `${file}.corrupt-${Date.now()}`);
      await atomicWrite(file, JSON.stringify(others));
      reportDamage('details');
    });

  async function write(given: unknown): Promise<PersonalDetails> {
    const details = validatePersonalDetails(given);
    const valuesOf = (isWanted: (field: PersonalDetailField) => boolean) =>
      Object.fromEntries(profileFieldCatalog.filter(isWanted).map(({ key }) => [key, details[key]]));
    const secrets = valuesOf(({ sensitive }) => sensitive);

    return fileChanges.run(file, async () => {
      const hasSecrets = Object.values(secrets).some(Boolean);
      if (hasSecrets && !sealing)
        throw new Error('Enable secure storage before saving payment or identity details.');
      const contents: DetailsFile = {
        version: 2,
        values: valuesOf(({ sensitive }) => !sensitive),
        ...(hasSecrets && sealing && { encrypted: await seal(sealing, secrets) }),
      };
      await atomicWrite(file, JSON.stringify(contents));
      return details;
    });
  }

  return Object.freeze({ read, write });
}
