#include "assistant/tools/shell/safe_forms.h"

#include <re2/re2.h>

#include <algorithm>
#include <cstdint>

#include "base/text.h"

namespace tools {
namespace {

using assistant::ShellWord;
using wordSpan = std::span<const ShellWord>;

constexpr std::size_t any = SIZE_MAX;

struct options {
    std::string_view Flags;      // letters that may be joined: "-nr"
    std::string_view WithValue;  // letters whose value is the rest of the word, or the next word
    // Whole words, with blanks between them. Each may be followed by "=value"; one that is listed with "="
    // takes the next word otherwise.
    std::string_view Named;
};

struct form {
    std::string_view Command;  // the program, and the words that must follow it
    options Options{};
    std::size_t MaxOperands = any;
    const char* Operand = nullptr;  // a pattern that each must match
};

constexpr options findOptions{
    .Named =
        "-H -P -E -a -and -o -or -not -true -false -print -print0 -printf= -ls -prune -quit -depth -xdev "
        "-mount -maxdepth= -mindepth= -name= -iname= -path= -ipath= -wholename= -iwholename= -lname= -regex= "
        "-iregex= -regextype= -type= -xtype= -size= -empty -perm= -user= -group= -uid= -gid= -nouser -nogroup "
        "-links= -inum= -samefile= -readable -writable -executable -newer= -newermt= -daystart -mtime= -mmin= "
        "-atime= -amin= -ctime= -cmin="};

constexpr options rgOptions{
    "0FHINPSUVabchilnopqsuvwx.", "ABCEMTdefgjmrt",
    "--after-context= --before-context= --context= --case-sensitive --color= --column --count --count-matches "
    "--files --files-with-matches --files-without-match --fixed-strings --glob= --iglob= --heading "
    "--no-heading --hidden --ignore-case --smart-case --invert-match --json --line-number --no-line-number "
    "--line-regexp --max-columns= --max-count= --max-depth= --max-filesize= --multiline --multiline-dotall "
    "--no-filename --with-filename --no-ignore --no-ignore-vcs --no-messages --null --only-matching --pcre2 "
    "--pretty --quiet --regexp= --replace= --sort= --sortr= --stats --text --trim --type= --type-not= "
    "--type-list --version --vimgrep --word-regexp"};

// Of the commands that show commits and differences.
constexpr options gitHistory{
    "0123456789EFPRWabcgimpqrstuwz", "BCGLMSUn",
    "--abbrev --abbrev-commit --after= --all --all-match --ancestry-path --author= --before= --boundary "
    "--branches --cached --check --cherry --cherry-pick --color --color-moved --color-words --committer= "
    "--compact-summary --count --date= --date-order --decorate --diff-algorithm= --diff-filter= --dirstat "
    "--exit-code "
    "--find-copies --find-renames --first-parent --follow --format --full-history --full-index "
    "--function-context --graph --grep= --histogram --ignore-all-space --ignore-blank-lines "
    "--ignore-space-at-eol --ignore-space-change --invert-grep --left-right --max-count= --merge-base --merges "
    "--minimal --name-only --name-status --no-color --no-decorate --no-ext-diff --no-index --no-merges "
    "--no-patch --no-prefix --no-renames --no-textconv --no-walk --not --numstat --oneline --parents --patch "
    "--patience --pretty --quiet --raw --regexp-ignore-case --relative --relative-date --remotes --reverse "
    "--shortstat --simplify-by-decoration --since= --skip= --source --staged --stat --summary "
    "--tags --topo-order --unified --until= --word-diff"};

// Of those that list branches and tags.
constexpr options gitNames{
    "ailrv", "",
    "--abbrev --all --color --column --contains= --format= --list --merged= --no-color --no-column "
    "--no-contains= --no-merged= --points-at= --remotes --show-current --sort= --verbose -n"};

constexpr options packages{"aglpr", "",
                           "--all --depth= --dev --global --json --long --omit= --parseable --pattern= --prod "
                           "--production --recursive"};
constexpr options docker{"alqst", "fn",
                         "--all --details --digests --filter= --follow --format= --last= --latest --no-trunc "
                         "--quiet --since= --size --tail= --timestamps --until="};
constexpr options kubectl{
    "Apw", "Lcln",
    "--all-containers --all-namespaces --client --container= --context= --field-selector= --follow --minify "
    "--namespace= --no-headers --output= --previous --selector= --show-labels --since= --sort-by= --tail= "
    "--timestamps --watch -o= -ojson -oname -owide -oyaml"};
constexpr options kubectlLogs{"fp", "cln", kubectl.Named};  // elsewhere "-f" is a file, or an address
constexpr options pip{
    "eflouv", "", "--editable --files --format= --local --not-required --outdated --uptodate --user --verbose"};
constexpr options gh{"cv", "ABHLRSabjlqst",
                     "--assignee= --author= --base= --branch= --comments --draft --exit-status --head= --job= "
                     "--jq= --json= --label= --limit= --log --log-failed --repo= --search= --state= --status= "
                     "--template= --verbose --workflow="};
constexpr options brew{"1lv", "", "--cask --formula --full-name --installed --json --verbose --versions"};
constexpr options terraform{.Named = "-json -no-color -raw"};
constexpr options services{"al", "nt", "--all --full --lines= --no-pager --quiet --state= --type= --user"};
constexpr const char* formula = R"([\w@+-]+(\.\d+)*)";  // brew runs one that is given as a file or an address

constexpr form forms[] = {
    {"date",
     {"Rju", "drv",
      "-I -Idate -Iminutes -Iseconds --date= --iso-8601 --reference= --rfc-3339= --rfc-email --utc"},
     any,
     R"(\+.*)"},
    {"file", {"0ILNbhikns", "", "--brief --dereference --extension --mime --mime-encoding --mime-type"}},
    {"find", findOptions},
    {"hostname", {"AIadfis", "", "--fqdn --short"}, 0},
    // What looks at other programs, at the network, groups, disks and devices doesn't see them in the sandbox.
    {"findmnt", {"Dln", "ot", "--df"}},
    {"getent group"},
    {"getent passwd"},
    {"lsof", {"PRlntw", "cipsu"}},
    {"lspci", {"kmntv", ""}, 0},
    {"lsusb", {"tv", ""}, 0},
    {"mount", {"l", "t"}, 0},
    {"netstat", {"46Waeilnoprstuwx", ""}},
    {"nvidia-smi",
     {.Named = "-L -q -d= -i= --format= --id= --list-gpus --query --query-compute-apps= --query-gpu="},
     0},
    {"pgrep", {"acfilnovwx", "GPUdgstu"}},
    {"pidof", {"sx", "o"}},
    {"rg", rgOptions},
    {"sort",
     {"CMRVbcdfghimnrsuz", "kt",
      "--check --field-separator= --general-numeric-sort --human-numeric-sort --ignore-case --key= "
      "--numeric-sort --reverse --stable --unique --version-sort --zero-terminated"}},
    {"ss",
     {"0346HOaeilmnoprstuwx", "", "--all --listening --no-header --numeric --processes --summary --tcp --udp"}},
    {"systemctl is-active", services},
    {"systemctl is-enabled", services},
    {"systemctl list-units", services},
    {"systemctl status", services},
    {"sysctl", {"ANabehn", "", "--all"}, any, R"([\w./-]+)"},
    // Its options take their values from the words that follow, so that "-Lo 1 x" writes x: none is joined
    // here.
    {"tree",
     {"ACDFJQadfghinprstu", "",
      "-I= -L= -P= --charset= --dirsfirst --du --filelimit= --gitignore --noreport --prune"}},
    {"uniq", {"Dcdiuz", "fsw", "--count --ignore-case --repeated --unique"}, 1},  // a second one is written
    {"yq",
     {"CMNPcery", "", "-I= -o= -p= -ojson -oyaml --input-format= --no-colors --output-format= --prettyPrint"}},

    {"git status",
     {"bsvz", "u",
      "--ahead-behind --branch --ignored --long --no-renames --porcelain --short --show-stash "
      "--untracked-files --verbose"}},
    {"git log", gitHistory},
    {"git diff", gitHistory},
    {"git show", gitHistory},
    {"git stash list", gitHistory},
    {"git stash show", gitHistory},
    {"git rev-list", gitHistory},
    {"git diff-tree", gitHistory},
    {"git cherry", {"v", "", "--abbrev --verbose"}},
    {"git reflog show", gitHistory},
    {"git reflog", gitHistory, any, R"(.*[^a-z].*)"},  // "HEAD", and no word that may be a command: "expire"
    {"git for-each-ref",
     {.Named = "--contains= --count= --format= --merged= --no-contains= --no-merged= --points-at= --sort="}},
    {"git show-ref", {"dhqs", "", "--abbrev --dereference --hash --head --heads --quiet --tags --verify"}},
    {"git name-rev", {.Named = "--all --always --name-only --no-undefined --refs= --tags"}},
    {"git merge-base", {.Named = "--all --fork-point --independent --is-ancestor --octopus"}},
    {"git ls-tree",
     {"dlrtz", "",
      "--abbrev --format= --full-name --full-tree --long --name-only --name-status --object-only"}},
    {"git cat-file", {"epst"}},
    {"git check-ignore", {"nqv", "", "--no-index --non-matching --quiet --verbose"}},
    {"git count-objects", {"Hv", "", "--human-readable --verbose"}, 0},
    {"git worktree list", {"v", "", "--porcelain --verbose"}, 0},
    // Not -O, which starts a program, and not -f, which reads another file.
    {"git grep",
     {"EFGHILPWachilnopqrvwz", "ABCem",
      "--all-match --and --break --cached --color --count --extended-regexp --files-with-matches "
      "--files-without-match --fixed-strings --function-context --heading --ignore-case --invert-match "
      "--line-number --max-count= --max-depth= --name-only --no-color --not --only-matching --or --perl-regexp "
      "--show-function --word-regexp"}},
    {"git shortlog",
     {"0123456789cens", "",
      "--after= --all --author= --before= --email --no-merges --numbered --since= --summary --until="}},
    {"git branch", gitNames, 0},  // an operand makes a branch
    {"git branch --list", gitNames},
    {"git tag -l", gitNames},
    {"git remote", {"v", "", "--verbose"}, 0},
    {"git remote get-url", {.Named = "--all --push"}},
    {"git describe",
     {.Named =
          "--abbrev --all --always --contains --dirty --exact-match --first-parent --long --match= --tags"}},
    {"git blame", {"beflnpstw", "CLM", "--date= --line-porcelain --porcelain --show-email --since="}},
    {"git config --get", {.Named = "--bool --global --int --local --show-origin --show-scope --system"}},
    {"git rev-parse",
     {"q", "",
      "--abbrev-ref --absolute-git-dir --all --git-common-dir --git-dir --is-bare-repository "
      "--is-inside-work-tree --is-shallow-repository --quiet --short --show-cdup --show-prefix --show-toplevel "
      "--symbolic --symbolic-full-name --verify"}},
    {"git ls-files",
     {"cdikmostuvz", "x",
      "--cached --deleted --directory --eol --error-unmatch --exclude= --exclude-standard --full-name "
      "--ignored --modified --others --stage --unmerged"}},

    // Not `go list`, nor `cargo tree`: what a link calls "go.mod" or "Cargo.toml" is printed with its errors,
    // and it may be a key.
    {"go version", {.Named = "-m -v"}},
    {"go env", {.Named = "-json"}},
    // None of pnpm's or yarn's: each starts what the folder names, a script or another version of itself.
    {"npm ls", packages},
    {"npm view", packages, any, R"((@[\w.-]+/)?[\w.\[\]-]+(@[^:/]*)?)"},  // no address
    {"npm outdated", packages},
    {"npm config get", packages},
    {"docker ps", docker},
    {"docker images", docker},
    {"docker version", docker},
    {"docker info", docker},
    {"docker logs", docker},
    {"kubectl get", kubectl},
    {"kubectl describe", kubectl},
    {"kubectl logs", kubectlLogs},
    {"kubectl version", kubectl},
    {"kubectl config view", kubectl},
    {"cargo --version", {"v", "", "--verbose"}, 0},
    {"python --version", {}, 0},
    {"python3 --version", {}, 0},
    {"pip list", pip},
    {"pip show", pip},
    {"pip --version", {}, 0},
    {"gh pr view", gh},
    {"gh pr list", gh},
    {"gh issue view", gh},
    {"gh issue list", gh},
    {"gh repo view", gh},
    {"gh run list", gh},
    {"gh run view", gh},
    {"brew list", brew, any, formula},
    {"brew info", brew, any, formula},
    {"brew --version", {}, 0},
    {"terraform show", terraform},
    {"terraform output", terraform},
    {"terraform version", terraform},
    {"terraform validate", terraform},
};

enum class option { Unknown, Whole, WantsValue };

option readOption(const options& known, std::string_view word) {
    const auto name = word.substr(0, word.find('='));
    for (auto listed : text::Words(known.Named)) {
        if (listed == name) return option::Whole;
        if (listed.ends_with('=') && listed.substr(0, listed.size() - 1) == name)
            return name == word ? option::WantsValue : option::Whole;
    }
    const auto letter = word.find_first_not_of(known.Flags, 1);
    if (letter == word.npos) return option::Whole;
    if (!known.WithValue.contains(word[letter])) return option::Unknown;
    return letter + 1 == word.size() ? option::WantsValue : option::Whole;
}

// Programs differ in where their options end: at "--", at the first operand, or never. So a word that looks
// like an option has to be a safe one wherever it stands, and after a possible end it counts as an operand too.
bool fits(const form& safe, wordSpan arguments) {
    static const RE2 amount(R"(-\d+[GMcdhkm]?|-[ugoa]*[+=][rwx]+)");  // "-mtime -7", "-perm -u+x"
    std::size_t operands = 0;
    bool valueComes = false, ended = false;
    for (const auto& word : arguments) {
        const bool dashed = word.Text.starts_with('-') && word.Text != "-";
        const bool isValue = std::exchange(valueComes, false);
        // It may be any number of words.
        if (!word.IsLiteral() && (safe.MaxOperands != any || safe.Operand)) return false;
        if (ended || (!dashed && !isValue)) {
            if (++operands > safe.MaxOperands || (safe.Operand && !RE2::FullMatch(word.Text, safe.Operand)))
                return false;
            ended = true;
        }
        if (word.Text == "--") {
            ended = true;
        } else if (dashed && !(isValue && RE2::FullMatch(word.Text, amount))) {
            const auto found = readOption(safe.Options, word.Text);
            if (found == option::Unknown) return false;
            valueComes = found == option::WantsValue && !isValue;
        }
    }
    return true;
}

}  // namespace

bool HasSafeForm(std::string_view program, wordSpan arguments) {
    return std::ranges::any_of(forms, [&](const form& safe) {
        if (!safe.Command.starts_with(program)) return false;
        const auto words = text::Words(safe.Command);
        const auto following = std::span(words).subspan(1);
        return words[0] == program && arguments.size() >= following.size() &&
               std::ranges::equal(following, arguments.first(following.size()), {}, {}, &ShellWord::Text) &&
               fits(safe, arguments.subspan(following.size()));
    });
}

}  // namespace tools
