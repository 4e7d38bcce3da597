/**
 * Whom people may want to write to, by their own address at Tavren:
 *
 *     cloud.recipients.people['ann@tavren.example'] = [{ name: 'Priya Rao', email: 'priya@example.com' }];
 */
import { inEnvelope, type Routes } from './routes.ts';

export interface CloudPerson {
  name: string;
  email: string;
  source?: 'recent' | 'contact';
}

export function createRecipients() {
  const people: Record<string, CloudPerson[]> = {};
  const routes: Routes = {
    'GET /api/v1/recipients'({ person, query }) {
      const typed = (query.get('q') ?? '').toLowerCase();
      const found = (people[person] ?? []).filter(({ name, email }) =>
        [...name.split(' '), email].some((word) => word.toLowerCase().startsWith(typed)),
      );
      return inEnvelope({ recipients: found.slice(0, Number(query.get('limit') ?? 10)) });
    },
  };
  return { people, routes };
}
