import { useQuery } from "@tanstack/react-query";
import { type User, userQuery } from "@/api/account";

/** `user` is undefined until it is known, and null while nobody is signed in. */
export function useUser() {
  const { data: user, error, isError, isFetching, isLoading, refetch } = useQuery(userQuery);
  return { user, error, isError, isFetching, isLoading, refetch };
}

/** With a cloud of their own, people have no account: offer them nothing that needs one. */
export const isLocalUser = (user: User | null | undefined) => user?.plan === "local";

export const useIsLocalUser = () => isLocalUser(useUser().user);

export function displayName({ name, firstname, lastname, email }: User): string {
  const fullName = `${firstname ?? ""} ${lastname ?? ""}`.trim();
  return name?.trim() || fullName || email?.split("@")[0] || email || "Orvanta account";
}
