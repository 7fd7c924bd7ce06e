/*
 * Prints the help texts of line mode to standard error, whereas the commands confirm their
 * settings on standard output. The texts are written by hand and not drawn from the tables and
 * branches that carry the commands out, so a new command or setting needs its line here as well.
 */
#include "base/process/console.h"
#include "cli/line/conversation.h"

namespace cli {

// The text is a format string: its single {} takes the hint about files, or nothing, which leaves
// an empty line. A literal brace would have to be doubled.
void usage(bool multiModal) {
    base::Print(
        stderr, R"(Available Commands:
  /set            Set session variables
  /show           Show model information
  /load <model>   Switch to another model
  /clear          Clear session context
  /bye            Exit
  /?, /help       Help for a command
  /? shortcuts    Help for keyboard shortcuts

Use """ to begin a multi-line message.
{}
)",
        multiModal ? "Use /path/to/file to include .jpg, .png, .webp images, or .wav audio files.\n" : "");
}

// Comes up for "/? set", for "/set" alone and for "/set system" without a text.
void usageSet() {
    base::Print(stderr, R"(Available Commands:
  /set parameter ...     Set a parameter
  /set system <string>   Set system message
  /set history           Enable history
  /set nohistory         Disable history
  /set wordwrap          Enable wordwrap
  /set nowordwrap        Disable wordwrap
  /set format json       Enable JSON mode
  /set noformat          Disable formatting
  /set verbose           Show LLM stats
  /set quiet             Disable LLM stats
  /set think             Enable thinking
  /set nothink           Disable thinking

)");
}

// Given for "/show" without a word, before the engine is asked for anything.
void usageShow() {
    base::Print(stderr, R"(Available Commands:
  /show info         Show details for this model
  /show parameters   Show the parameters set in this session
  /show system       Show system message

)");
}

// Describes keys that act while a line is typed. Two of them reach the conversation loop as errors
// from Readline: Ctrl + g as ErrEditPrompt and Ctrl + d as ErrEndOfInput.
void usageShortcuts() {
    base::Print(stderr, R"(Available keyboard shortcuts:
  Ctrl + a            Move to the beginning of the line (Home)
  Ctrl + e            Move to the end of the line (End)
   Alt + b            Move back (left) one word
   Alt + f            Move forward (right) one word
  Ctrl + k            Delete the sentence after the cursor
  Ctrl + u            Delete the sentence before the cursor
  Ctrl + w            Delete the word before the cursor

  Ctrl + l            Clear the screen
  Ctrl + g            Open default editor to compose a prompt
  Ctrl + c            Stop the model from responding
  Ctrl + d            Exit kovowenlo (/bye)

)");
}

// Shown when a name or its value is left out. The list is for reading: which names and values are
// accepted is decided by sdk::FormatParams.
void usageParameters() {
    base::Print(stderr, R"(Available Parameters:
  /set parameter seed <int>             Random number seed
  /set parameter num_predict <int>      Max number of tokens to predict
  /set parameter top_k <int>            Pick from top k num of tokens
  /set parameter top_p <float>          Pick token based on sum of probabilities
  /set parameter min_p <float>          Pick token based on top token
                                        probability * min_p
  /set parameter temperature <float>    Set creativity level
  /set parameter repeat_penalty <float> How strongly to penalize repetitions
  /set parameter repeat_last_n <int>    Set how far back to look for repetitions
  /set parameter stop <string> <string> ...   Set the stop parameters

)");
}

}  // namespace cli
