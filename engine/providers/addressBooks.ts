/** The address books that Google and Microsoft keep. They are only ever read. */
import * as z from 'zod/mini';
import type { ProviderContact } from '../store/providerContacts.ts';
import { googlePages } from './google.ts';
import { graphOf, graphPages } from './graph.ts';
import type { Road } from './road.ts';

/** `onPage` hears of each part that has come. */
export const readAddressBook = (road: Road, onPage: () => void): Promise<ProviderContact[]> =>
  road.provider === 'google' ? readGoogle(road, onPage) : readMicrosoft(road, onPage);

// ---------------------------------------------------------------------------------------------- Google

const text = z.optional(z.string());
/**
 * Only `resourceName` is required of a person. A page without `connections` counts as an empty
 * one, or the loop below would fail on it. Keys not named here are dropped in parsing, so whatever
 * is needed of a page must be listed.
 */
const PEOPLE = z.object({
  connections: z._default(
    z.array(
      z.object({
        resourceName: z.string(),
        names: z.optional(z.array(z.object({ displayName: text, givenName: text, familyName: text }))),
        emailAddresses: z.optional(z.array(z.object({ value: text }))),
        phoneNumbers: z.optional(z.array(z.object({ value: text }))),
        organizations: z.optional(z.array(z.object({ name: text, title: text }))),
      }),
    ),
    [],
  ),
  nextPageToken: text,
  totalItems: z.optional(z.number()),
});

async function readGoogle(road: Road, onPage: () => void): Promise<ProviderContact[]> {
  const address = 'https://people.googleapis.com/v1/people/me/connections';
  // Has to keep step with PEOPLE: Google sends only the fields asked for, and as they are optional
  // there, one forgotten here would just stay empty without an error.
  const query = { personFields: 'names,emailAddresses,phoneNumbers,organizations', pageSize: '1000' };
  const contacts: ProviderContact[] = [];
  for await (const { connections } of googlePages(road, address, query, PEOPLE)) {
    for (const { resourceName, names, emailAddresses, phoneNumbers, organizations } of connections) {
      // Google may list several names and organizations; the first of each is taken, while all
      // addresses and numbers are kept.
      const [name, organization] = [names?.[0], organizations?.[0]];
      contacts.push({
        provider_id: resourceName,
        display_name: name?.displayName,
        given_name: name?.givenName,
        family_name: name?.familyName,
        org: organization?.name,
        title: organization?.title,
        emails: valuesOf(emailAddresses?.map(({ value }) => value)),
        phones: valuesOf(phoneNumbers?.map(({ value }) => value)),
      });
    }
    onPage();
  }
  // Reached only after the last page. If a page fails, the error goes to the caller and no partial
  // list is returned that could pass for the whole book.
  return contacts;
}

// ------------------------------------------------------------------------------------------- Microsoft

const word = z.nullish(z.string());
/**
 * Describes one contact, where PEOPLE describes a whole page. Its keys also become the `$select`
 * of the request, so each must be a property name that Graph knows. Graph sends null for empty
 * fields, hence `nullish`.
 */
const CONTACT = z.object({
  id: z.string(),
  displayName: word,
  givenName: word,
  surname: word,
  companyName: word,
  jobTitle: word,
  mobilePhone: word,
  businessPhones: z.nullish(z.array(z.string())),
  homePhones: z.nullish(z.array(z.string())),
  emailAddresses: z.nullish(z.array(z.object({ address: word }))),
});

async function readMicrosoft(road: Road, onPage: () => void): Promise<ProviderContact[]> {
  const fields = Object.keys(CONTACT.shape).join(',');
  const contacts: ProviderContact[] = [];
  const address = `${graphOf(road)}/contacts?$top=500&$select=${fields}`;
  for await (const page of graphPages(road, address, CONTACT)) {
    for (const contact of page) {
      // The mobile number comes first, then business, then home. The lists may be null, which
      // cannot be spread, so an empty list stands in.
      contacts.push({
        provider_id: contact.id,
        display_name: contact.displayName,
        given_name: contact.givenName,
        family_name: contact.surname,
        org: contact.companyName,
        title: contact.jobTitle,
        emails: valuesOf(contact.emailAddresses?.map(({ address: email }) => email)),
        phones: valuesOf([contact.mobilePhone, ...(contact.businessPhones ?? []), ...(contact.homePhones ?? [])]),
      });
    }
    onPage();
  }
  return contacts;
}

/**
 * A missing list gives an empty one. Null and empty strings go, while order and duplicates stay:
 * [null, '', '555'] becomes ['555'].
 */
const valuesOf = (values: (string | null | undefined)[] = []): string[] =>
  values.filter((value) => !!value) as string[];
